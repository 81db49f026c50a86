/*
 * Fills the practice host's in-memory disk from two tables that map paths to contents.
 * `furnishedDisk` writes each entry under its folder, then adds what the tables can't express:
 * empty folders, links and forbidden nodes. Contents given as functions stay unmade until the disk
 * first reads or sizes them, and the disk then keeps the bytes in their place. `furnishProject`
 * runs afterwards on the same disk.
 */
import { projectFile } from './bytes'
import { type Content, Disk } from './disk'
import { cadFile, gearStl, vaseObj } from './samples/models'
import { reportPdf } from './samples/pdf'
import * as texts from './samples/texts'

// The samples that need a library fetch it when they are asked for: most tests never do.
const picture = (number: number) => async () => (await import('./samples/pictures')).landscape(number)
const workbook = (type: 'xlsx' | 'xlsm' | 'xls') => async () =>
  (await import('./samples/workbook')).loginWorkbook(type)
const wordDocument = async () => (await import('./samples/word')).releasePlan()
const deck = async () => (await import('./samples/slides')).reviewDeck()

/**
 * Makes the whole document and keeps 600 bytes, so the start still looks right. Office files of
 * these kinds are ZIP archives whose directory stands at the end, which the cut takes away.
 */
const cutOff = (make: () => Promise<Uint8Array>) => async () => (await make()).slice(0, 600)
/**
 * Squares modulo 251 fit in a byte: index 16 gives 256 % 251 = 5. Index 0 gives a zero byte, by
 * which `plain` in project-files.ts recognises the file as binary.
 */
const binary = () => Uint8Array.from({ length: 48_000 }, (_, index) => (index * index) % 251)
const json = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`

/** So many files, numbered from 1. */
function numbered(count: number, file: (number: string, index: number) => [string, Content]) {
  // Padding to the width of the count makes string order equal number order, which the disk's
  // sorting by name relies on: of 250 files the first is 001, not 1.
  const digits = String(count).length
  return Object.fromEntries(
    Array.from({ length: count }, (_, index) => file(String(index + 1).padStart(digits, '0'), index)),
  )
}

/** In a folder of three pages. The second page has none. */
const photos = [1, 4, 39, 214, 239]

/** The folder of the first project, in the demonstration and in a test's small world. */
export const projectRoot = '/srv/apps/acme-web'

/**
 * Paths are relative to `projectRoot`. The positions in `photos` count from 0 while names count
 * from 1, so position 4 becomes public/photos/005.png with picture 1; positions not in `photos`
 * become small JSON files.
 */
const shop: Record<string, Content> = {
  'README.md': texts.readme,
  'package.json': json({ name: 'acme-web', version: '2.8.0', private: true, scripts: { dev: 'vite' } }),
  '.gitignore': 'node_modules/\ndist/\n',
  '.ci/test.yml': texts.workflow,
  'docs/部署说明.md': texts.deployNotes,
  'docs/登录超时报告.pdf': reportPdf,
  'docs/合同（加密）.pdf': () => projectFile('practice/connector/disk/samples/protected.pdf'),
  'docs/发布方案.docx': wordDocument,
  'docs/季度回顾.pptx': deck,
  'docs/登录统计.xlsx': workbook('xlsx'),
  'docs/旧格式/登录统计.xls': workbook('xls'),
  'docs/旧格式/登录统计.xlsm': workbook('xlsm'),
  'damaged/报告.pdf': '%PDF-1.4\n文件在这里断了',
  'damaged/方案.docx': cutOff(wordDocument),
  'damaged/回顾.pptx': cutOff(deck),
  'damaged/统计.xlsx': texts.loginTimeouts,
  'damaged/图片.png': '不是图片',
  'damaged/零件.step': 'ISO-10303-21;\nHEADER;\n',
  'damaged/零件.igs': '不是模型',
  'damaged/零件.brep': '不是模型',
  'damaged/零件.stl': '',
  'damaged/零件.obj': 'v 0 0 0\nv 1 1 1\n',
  'logs/access.log': texts.accessLog,
  'logs/core.dump': binary,
  'models/齿轮.stl': gearStl,
  'models/花瓶.obj': vaseObj,
  'models/圆角方块.step': () => cadFile('rounded-cube/rounded-cube.step'),
  'models/方块.igs': () => cadFile('cube-10x10mm/Cube 10x10.igs'),
  'models/支架.brep': () => cadFile('cax-if-brep/as1_pe_203.brep'),
  'models/装配体（主机转换）.stp': () => cadFile('cax-if/as1-oc-214.stp'),
  'public/cover.png': picture(0),
  'public/print/poster.png': async () => (await import('./samples/pictures')).oversized(),
  ...numbered(250, (number, index) =>
    photos.includes(index)
      ? [`public/photos/${number}.png`, picture(photos.indexOf(index))]
      : [`public/photos/${number}.json`, json({ photo: index + 1, archived: true })],
  ),
  'scripts/deploy.sh': texts.deployScript,
  'scripts/login_stats.py': texts.loginStats,
  'scripts/start.bat': texts.windowsScript,
  'src/auth/callback.ts': texts.callback,
  'src/auth/callback.test.ts': texts.callbackTest,
  'src/auth/session.ts': texts.session,
  'src/cart/total.ts': texts.total,
  'src/search/index.ts': "export { search } from './search'\n",
  ...numbered(48, number => [`src/locales/messages-${number}.json`, json({ login: '登录', logout: '退出' })]),
}

/**
 * Each outer key is an absolute folder, each inner key a path below it. The 450 reports fill five
 * pages of a listing at 100 entries a page, the last one half full.
 */
const folders: Record<string, Record<string, Content>> = {
  [projectRoot]: shop,
  '/srv/apps/billing': { 'README.md': '# billing\n\n结算服务。\n', 'invoice.go': texts.invoice },
  '/srv/apps/old-site': { 'index.html': '<!doctype html>\n<title>旧站</title>\n<p>已迁到新地址。</p>\n' },
  '/srv/apps/tools/data-import': {
    'import.py': 'import pandas\n\nprint(pandas.read_csv("docs/errors.csv"))\n',
    'docs/errors.csv': '错误码,次数\nE101,14\nE204,9\nE310,3\n',
    'docs/errors.md': '| 错误码 | 含义 |\n|---|---|\n| E101 | 缺少列 |\n',
  },
  '/home/deploy': {
    '.profile': 'export LANG=zh_CN.UTF-8\n',
    'backup.bin': binary,
    '会议 记录.txt': '周一：确定发布时间。\n周三：复盘登录超时。\n',
    'it\'s "quoted".txt': '名字里有引号。\n',
    'handbook/README.md': '# 团队手册\n\n新同事从这里读起。\n',
    'ops-scripts/deploy.sh': texts.deployScript,
    ...numbered(450, number => [`reports/day-${number}.txt`, `第 ${number} 天：一切正常。\n`]),
  },
  '/etc': { hosts: '127.0.0.1 localhost\n10.0.0.12 db.internal\n' },
  '/var/log/acme': { 'error.log': '14:02:37 登录回调超时（3000 ms）\n', 'latency.png': picture(3) },
}

/** The files of a host on which people have worked for a while. */
export function furnishedDisk(now: () => number): Disk {
  const disk = new Disk(now)
  for (const [folder, files] of Object.entries(folders)) {
    for (const [path, content] of Object.entries(files)) disk.write(`${folder}/${path}`, content)
  }
  // Long enough for a second page
  for (const name of Object.keys(numbered(130, number => [`2025-${number}`, '']))) {
    disk.makeFolder(`/home/deploy/uploads/${name}`)
  }
  disk.makeFolder(`${projectRoot}/tmp`)
  disk.makeFolder('/mnt/归档')
  for (const folder of ['Data/2025', 'Database', 'Work']) disk.makeFolder(`/mnt/d/${folder}`) // the drive D:
  disk.makeFolder('/tmp')
  // Only the target's path is stored and it is looked up at each access, so a write below
  // `current` lands in the project.
  disk.link('/home/deploy/current', projectRoot)
  disk.link('/home/deploy/hosts', '/etc/hosts')
  // `write` and `makeFolder` return the stored node itself, so the flag takes effect on the disk.
  // It has to come last: once set, another write to the file or anything below the folder is
  // refused with 403.
  disk.write(`${projectRoot}/deploy.key`, '只有 root 能读').forbidden = true
  disk.makeFolder('/home/deploy/private').forbidden = true
  return disk
}

/** Any project's agent may write the report that links to this file. */
export function furnishProject(disk: Disk, path: string): void {
  // Also creates the project's folder when no table has it; an existing copy of the file is
  // overwritten.
  disk.write(`${path}/docs/login-timeout.csv`, texts.loginTimeouts)
}
