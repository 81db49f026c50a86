/*
 * Answers the requests about uploads, attachments, file suggestions, skills and folders. Uploads
 * of both kinds go through store into world.uploads, where image-data finds them again by name;
 * suggestions and folder pages are read from world.disk instead. A request that can't be met
 * throws a Refusal with a status and a message for the user.
 */
import type { AttachmentItem, ContentPart, DocumentPayload, ServerDirectoryPage } from '../../src/shell/types'
import { base64 } from './disk/bytes'
import { isInside, normalPath, parentOf } from './disk/disk'
import { reportPdf } from './disk/samples/pdf'
import { loginTimeouts } from './disk/samples/texts'
import { groupOf } from './groups/records'
import { type Answers, type Call, projectPath, Refusal, type StoredFile, type World } from './world'

// Files of the host: what was sent to it, and what can be attached to a message.

export const fileAnswers: Answers = {
  'POST /sessions/:sid/upload': (world, call) => {
    const file: StoredFile = call.body.file
    // The check comes before store, so a refused file leaves no trace in the uploads.
    if (!file.type.startsWith('image/')) throw new Refusal(415, '只能上传图片')
    // Images are stored under a name of their own; the page asks for no others.
    const name = `${crypto.randomUUID().replaceAll('-', '')}.${file.type.split('/')[1]?.replace('jpeg', 'jpg')}`
    return store(world, call, file, name)
  },

  'POST /sessions/:sid/upload-file': (world, call) => {
    const file: StoredFile = call.body.file
    const item = store(world, call, file, `${world.id('file')}-${file.name}`)
    // Only a file of more than 12 MiB, 12,582,912 bytes, gets the mark. For others it is undefined
    // and not false, so JSON would leave the key out.
    return { ...item, directoryOnly: file.bytes.length > 12 * 2 ** 20 || undefined }
  },

  'GET /sessions/:sid/image-data/:name': (world, { params }) => {
    const file = world.uploads.get(params.name ?? '')
    if (!file) throw new Refusal(404, '图片已不存在')
    return { dataUrl: `data:${file.type};base64,${base64(file.bytes)}` }
  },

  'GET /sessions/:sid/native-attachments/:itemId': (): { references: ContentPart[] } => ({
    references: [
      { type: 'nativeAttachment', kind: 'image', blockIndex: 0, digest: 'd0' },
      { type: 'nativeAttachment', kind: 'text', blockIndex: 1, digest: 'd1' },
      { type: 'nativeAttachment', kind: 'pdf', blockIndex: 2, digest: 'd2' },
    ],
  }),

  'GET /sessions/:sid/native-attachments/:itemId/:blockIndex': (_world, { params }): DocumentPayload => {
    // The indexes match the references listed by the route above, which are the same for each
    // item: 0 is the picture, 2 the PDF, and anything else gives the text.
    if (params.blockIndex === '0') {
      // The chart contains Chinese, which btoa would reject, so it is encoded to UTF-8 bytes
      // first. The PDF below is pure ASCII and can go to btoa directly.
      const dataUrl = `data:image/svg+xml;base64,${base64(new TextEncoder().encode(failureChart))}`
      return { kind: 'image', name: '失败率.svg', dataUrl }
    }
    if (params.blockIndex === '2') return { kind: 'pdf', name: '登录超时报告.pdf', base64: btoa(reportPdf()) }
    const content = loginTimeouts
    return { kind: 'text', name: 'login-timeout.csv', path: 'docs/login-timeout.csv', size: 68, content }
  },

  'POST /sessions/:sid/native-files': (world, { params, body }) => {
    const cwd = projectPath(world, params.sid)
    // Cutting the last character removes the slash that ends a folder, so src/auth/ counts two
    // levels, as src/main.ts does.
    const depth = (path: string) => path.slice(0, -1).split('/').length
    // An empty query matches every path that doesn't start with a dot. Shallow paths come first,
    // and paths of equal depth keep the order of the walk.
    const found = world.disk
      .walk(cwd)
      .filter(path => !path.startsWith('.') && path.toLowerCase().includes(body.query.trim().toLowerCase()))
      .sort((one, other) => depth(one) - depth(other))
    // At most 200 are returned; truncated tells the page that more were found.
    const suggestions = found.slice(0, 200).map(path => ({
      reference: `@${path}`,
      path,
      absolutePath: `${cwd}/${path}`,
      directory: path.endsWith('/'),
    }))
    return { suggestions, cwd, truncated: found.length > suggestions.length }
  },

  'POST /sessions/:sid/skills': (world, { params }) => {
    const folder = `${projectPath(world, params.sid)}/.agents/skills`
    // Each entry of skillNotes becomes a skill whose folder bears its name; old-release alone is
    // listed as disabled.
    const skills = Object.entries(skillNotes).map(([name, shortDescription]) => ({
      name,
      path: `${folder}/${name}/SKILL.md`,
      shortDescription,
      enabled: name !== 'old-release',
    }))
    return { data: [{ skills }] }
  },

  'GET /upload-directories': (world, { query }) => {
    const confirmed = query.get('confirmed_root')
    const path = query.get('path') ?? ''
    // The empty path needs no confirmation, since it only lists the registered roots.
    if (path && !confirmed && !isRegistered(path)) {
      throw new Refusal(403, '此目录不在已登记的位置中，请确认后浏览')
    }
    return directoryPage(world, path, Number(query.get('offset') ?? 0))
  },
}

function store(world: World, { params }: Call, file: StoredFile, name: string): AttachmentItem {
  // A sid such as group-7 gives the gid 7 and a folder of the group. Any other leaves gid
  // undefined and falls back to the session's project.
  const [, gid] = /^group-(.+)/.exec(params.sid ?? '') ?? []
  const folder = gid
    ? `/home/deploy/.vantle/groups/${groupOf(world, gid).id}`
    : projectPath(world, params.sid)
  // The bytes are kept under the bare name, without uploads/, and nothing is written to world.disk
  // here; the absolute path is merely put together.
  world.uploads.set(name, { ...file, sessionId: params.sid })
  const path = `uploads/${name}`
  return { name, path, absolutePath: `${folder}/${path}`, size: file.bytes.length }
}

/** Where the host lets a user look for a folder without asking. */
const registeredRoots = ['/srv/apps', '/home/deploy']

export const isRegistered = (path: string) => registeredRoots.some(root => isInside(path, root))

/** A page of the folders in a folder. The empty path lists the registered ones. */
export function directoryPage({ disk }: World, path: string, offset: number): ServerDirectoryPage {
  // Forbidden folders and those starting with a dot are left out. normalPath tidies the doubled
  // slash that arises when the path is / itself.
  const entries = path
    ? disk
        .list(path)
        .filter(([name, node]) => node.kind === 'directory' && !node.forbidden && !name.startsWith('.'))
        .map(([name]) => ({ name, path: normalPath(`${path}/${name}`) }))
    : registeredRoots.map(root => ({ name: root, path: root }))
  // Going up from a registered root or from / leads to the empty path, the list of roots. That
  // list has no parent at all, hence undefined.
  const isTop = path === '/' || registeredRoots.includes(path)
  // A page holds up to 100 folders: of 250, offset 100 returns the second hundred and hasMore
  // stays true, while offset 200 returns 50 and ends it.
  return {
    path,
    parent: path ? (isTop ? '' : parentOf(path)) : undefined,
    entries: entries.slice(offset, offset + 100),
    hasMore: entries.length > offset + 100,
  }
}

const skillNotes = {
  'release-notes': '从提交记录整理发布说明',
  'sql-review': '检查迁移脚本里的锁表风险',
  'weak-network': '用丢包和延迟重放一次登录',
  'old-release': '旧的发布流程，已停用',
}

/** A picture that a user has attached. */
export const failureChart = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 360" width="640" height="360" font-family="sans-serif" font-size="18">
<rect width="640" height="360" fill="#fbfaf7"/><text x="32" y="48" font-size="24" fill="#222">登录失败率</text>
<path d="M32 300H608" stroke="#999"/><rect x="80" y="296" width="110" height="4" fill="#3a7d5c"/>
<rect x="265" y="288" width="110" height="12" fill="#c98a1b"/><rect x="450" y="90" width="110" height="210" fill="#c0452f"/>
<g fill="#222" text-anchor="middle"><text x="135" y="330">Wi-Fi</text><text x="320" y="330">4G 良好</text><text x="505" y="330">4G 弱信号</text>
<text x="135" y="284">0.1%</text><text x="320" y="276">0.6%</text><text x="505" y="78">18.3%</text></g></svg>`
