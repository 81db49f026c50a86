/*
 * Answers the file calls of the practice host from its in-memory disk. A handler finds the root
 * folder, and `read` checks the wanted path against it before choosing a folder page, a plain
 * payload or a preview. Plain text carries a revision made from the file's bytes, which a save
 * must send back unchanged. Conversions of large STEP files run in the background and are shared
 * by requests for the same file node, so a client asks again until the model is ready.
 */
import { resolveFileLink } from '../../../src/files/browser/file-links'
import { pause } from '../../../src/shell/pause'
import type { DocumentPayload, MeshDocument } from '../../../src/shell/types'
import { type Answers, Refusal, sessionOf, type World } from '../world'
import { base64, crc32 } from './bytes'
import { bytesOf, type DiskFile, type DiskNode, isInside, nameOf, normalPath } from './disk'

// The files of a project, and those that a link names: listed, read, previewed, saved and downloaded.

const pageSize = 100
/**
 * All three limits are in bytes and met differently: longer text is cut and loses editing, a
 * larger image comes without its data, a larger preview is refused with 413.
 */
const textLimit = 256 * 1_024
const imageLimit = 4 * 2 ** 20
const previewLimit = 12 * 2 ** 20
/** A STEP file above this size is turned into meshes here, not on the phone. */
const conversionSize = 400_000

interface Reading {
  offset?: number
  hidden?: boolean
  preview?: boolean
  /** Only the files of a project can be saved. */
  editable?: boolean
}

export const projectFileAnswers: Answers = {
  'GET /projects/:id/files': (world, { params, query }) =>
    read(world, rootOf(world, params.id), query.get('path') ?? '', {
      offset: Number(query.get('offset')),
      hidden: query.get('hidden') === 'true',
      editable: true,
    }),

  'GET /projects/:id/files/preview': (world, { params, query }) =>
    read(world, rootOf(world, params.id), query.get('path') ?? '', { preview: true }),

  'GET /projects/:id/files/download': (world, { params, query }) =>
    world.disk.read(below(rootOf(world, params.id), query.get('path') ?? '')),

  'PUT /projects/:id/files': async (world, { params, body }) => {
    const { path, content, revision } = body
    const absolute = below(rootOf(world, params.id), path)
    if (revisionOf(await world.disk.read(absolute)) !== revision) {
      throw new Refusal(409, '文件已在主机上被修改，请复制你的改动后重新打开')
    }
    const file = world.disk.write(absolute, content)
    // Size counts encoded bytes, not characters: 登录 has 2 characters and 6 bytes. The new revision
    // lets the client save again without reading first.
    const bytes = await bytesOf(file)
    return { path, content, size: bytes.length, modified: file.modified, revision: revisionOf(bytes) }
  },

  'POST /files/open': (world, { body: { root, path, offset, hidden, preview } }) =>
    read(world, root, path, { offset, hidden, preview }),

  'POST /sessions/:sid/linked-file': (world, { params, body }) => {
    const root = rootOf(world, sessionOf(world, params.sid).state.project_id)
    const { temporary, parts } = resolveFileLink(body.href, root)
    const path = parts.join('/')
    // Both sides are resolved, since the root may itself be a link, and a link inside the project
    // may lead out of it.
    if (temporary || !isInside(world.disk.realPath(`${root}/${path}`), world.disk.realPath(root))) {
      throw new Refusal(403, '只能查看此会话项目内的文件')
    }
    if (world.disk.find(`${root}/${path}`)?.kind === 'directory') throw new Refusal(403, '共享中不能浏览目录')
    return read(world, root, path, { preview: body.preview })
  },
}

function rootOf(world: World, id: string | undefined): string {
  const project = world.projects.find(project => project.id === id)
  if (!project) throw new Refusal(404, '项目不存在')
  return project.path
}

function below(root: string, path: string): string {
  const absolute = normalPath(`${root}/${path}`)
  if (!isInside(absolute, root)) throw new Refusal(403, '路径不在此目录内')
  return absolute
}

async function read(world: World, root: string, wanted: string, reading: Reading): Promise<object> {
  const absolute = below(root, wanted)
  const path = normalPath(wanted).slice(1)
  const node = world.disk.find(absolute)
  if (node?.kind === 'directory') return listing(world, absolute, path, reading)
  const bytes = await world.disk.read(absolute)
  const name = nameOf(absolute)
  // A name without a dot gives -1 + 1 = 0 and so counts as its own ending: hosts gives hosts.
  const ending = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  const about = { name, path, size: bytes.length, modified: node?.modified }
  if (reading.preview) return { ...about, ...preview(world, node as DiskFile, bytes, ending) }
  return { ...about, ...plain(bytes, ending, reading.editable) }
}

async function listing(world: World, absolute: string, path: string, { offset = 0, hidden }: Reading) {
  const all = world.disk.list(absolute).filter(([name]) => hidden || !name.startsWith('.'))
  const entry = async ([name, listed]: [string, DiskNode]) => {
    const node = listed.kind === 'link' ? world.disk.find(listed.target) : listed
    const about = { name, path: path ? `${path}/${name}` : name, modified: listed.modified }
    if (!node || node.forbidden) return { ...about, kind: 'blocked' }
    return {
      ...about,
      kind: node.kind,
      size: node.kind === 'file' ? (await bytesOf(node)).length : undefined,
    }
  }
  // Of 130 folders, offset 0 gives 100 with more to come, and offset 100 gives the last 30. Sizing
  // makes the contents of the files on this page only.
  const entries = await Promise.all(all.slice(offset, offset + pageSize).map(entry))
  return { kind: 'directory', path, entries, hasMore: all.length > offset + pageSize }
}

export function plain(bytes: Uint8Array, ending: string, editable = false): Omit<DocumentPayload, 'name'> {
  if (/^(png|jpe?g|gif|webp)$/.test(ending)) {
    if (bytes.length > imageLimit) return { kind: 'binary', truncated: true }
    return { kind: 'image', dataUrl: `data:image/${ending.replace('jpg', 'jpeg')};base64,${base64(bytes)}` }
  }
  if (bytes.subarray(0, 8_192).includes(0)) return { kind: 'binary' }
  const truncated = bytes.length > textLimit
  // The cut at 262,144 bytes may split a character: three-byte characters fill 262,143 and leave
  // one byte over, which `stream` holds back instead of decoding it to a replacement mark.
  // `ignoreBOM` keeps a byte order mark in the text, so a save writes it back.
  return {
    kind: 'text',
    content: new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes.subarray(0, textLimit), {
      stream: truncated,
    }),
    truncated,
    editable: editable && !truncated,
    revision: revisionOf(bytes),
    mime: ending === 'md' ? 'text/markdown' : 'text/plain',
    encoding: 'UTF-8',
    permissions: '-rw-r--r--',
    mode: '0644',
    uid: 1000,
    gid: 1000,
  }
}

function preview(world: World, file: DiskFile, bytes: Uint8Array, format: string) {
  if (world.convertModel && /^ste?p$/.test(format) && bytes.length > conversionSize) {
    // The first request starts the job and gets 'queued'; later ones get the state that the same
    // job has reached.
    const { failed, ...state } = conversions.get(file) ?? convert(world, file, bytes, format)
    if (!failed) return { kind: 'document', format, ...state }
    conversions.delete(file) // the next opening tries again
    throw new Refusal(422, '主机无法转换此模型')
  }
  // Comes after the conversion, so a large STEP file is not held to this limit when the world can
  // convert.
  if (bytes.length > previewLimit) throw new Refusal(413, '文件超过 12 MB 预览上限')
  return { kind: format === 'pdf' ? 'pdf' : 'document', format, base64: base64(bytes) }
}

interface Conversion {
  conversion: 'queued' | 'converting' | 'ready'
  model?: MeshDocument
  failed?: boolean
}

const conversions = new WeakMap<DiskFile, Conversion>()

/** Goes on whether or not anybody waits for it. */
function convert(world: World, file: DiskFile, bytes: Uint8Array, format: string): Conversion {
  const job: Conversion = { conversion: 'queued' }
  // Stored before the first wait, so a second request joins this job instead of starting another.
  conversions.set(file, job)
  const work = async () => {
    await pause(3_000 / world.speed)
    job.conversion = 'converting'
    const [model] = await Promise.all([world.convertModel?.(bytes, format), pause(4_000 / world.speed)])
    Object.assign(job, { conversion: 'ready', model })
  }
  // Nobody awaits the work, so the catch also keeps a failure from becoming an unhandled
  // rejection; the next request reads the flag.
  work().catch(() => (job.failed = true))
  return job
}

/**
 * The nine bytes of 123456789 give 9-cbf43926. It depends on content alone, so writing the same
 * bytes again keeps it valid.
 */
const revisionOf = (bytes: Uint8Array) => `${bytes.length}-${crc32(bytes).toString(16)}`
