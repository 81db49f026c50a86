/*
 * Generates a very long conversation from a small table. Each topic passes through the same five
 * turns: finding the cause, changing the code, adding a test, checking other callers and writing
 * the notes. Every turn is a fixed script with the topic's words filled in, so the text differs by
 * topic while most command output repeats. The turns tell one story, and numbers and names set in
 * one are relied on in the next.
 */
import type { PastItem } from './past'

/** Twelve pieces of work, each in five turns of ten entries. */
export function longConversation(): PastItem[] {
  // The order of the turns is the order of the story: 12 topics times 5 turns times 10 entries
  // make 600 items. An entry added to one turn adds 12 to the whole.
  return topics.flatMap(topic => [
    ...findCause(topic),
    ...change(topic),
    ...addTests(topic),
    ...review(topic),
    ...writeNotes(topic),
  ])
}

/**
 * These texts are dropped into the middle of sentences, so they carry no closing punctuation of
 * their own.
 */
interface Topic {
  name: string
  /**
   * Has to start with src/, lie in a folder and end in .ts, since the helpers below cut it up by
   * these parts.
   */
  file: string
  /**
   * Follows directly on the name, as in the user's first question, and must read on from it. It
   * also becomes the title of the new test and the line in the changelog.
   */
  symptom: string
  cause: string
  /**
   * Used as an instruction, as a comment inside the diff and as the commit message. The last one
   * stands in double quotes, so a double quote in here would end it early.
   */
  fix: string
}

const topics: Topic[] = [
  {
    name: '商品搜索',
    file: 'src/search/index.ts',
    symptom: '输入很快时结果会跳回旧的',
    cause: '较早的请求后返回，覆盖了新的结果',
    fix: '只采用最后一次请求的结果',
  },
  {
    name: '购物车合计',
    file: 'src/cart/total.ts',
    symptom: '偶尔差一分钱',
    cause: '折扣先取整再相加',
    fix: '全部相加之后再取整',
  },
  {
    name: '图片上传',
    file: 'src/upload/image.ts',
    symptom: '竖拍的照片会横过来',
    cause: '缩略图丢掉了方向信息',
    fix: '缩放之前按 EXIF 方向旋转',
  },
  {
    name: '消息通知',
    file: 'src/notify/inbox.ts',
    symptom: '已读的消息会再次变成未读',
    cause: '两台设备的已读位置互相覆盖',
    fix: '只接受更靠后的已读位置',
  },
  {
    name: '地址表单',
    file: 'src/account/address.ts',
    symptom: '返回上一页后内容会清空',
    cause: '表单状态只存在页面里',
    fix: '离开页面时把草稿存到会话存储',
  },
  {
    name: '订单导出',
    file: 'src/orders/export.ts',
    symptom: '超过一万行时会超时',
    cause: '每一行都单独查询一次用户',
    fix: '按批次查询用户，边查边写文件',
  },
  {
    name: '深色模式',
    file: 'src/theme/apply.ts',
    symptom: '打开页面时会闪一下白色',
    cause: '主题在样式加载之后才应用',
    fix: '在首次绘制之前读取主题',
  },
  {
    name: '优惠券',
    file: 'src/coupon/rules.ts',
    symptom: '零点前后会多扣一次',
    cause: '按本地时区判断日期',
    fix: '统一使用店铺所在时区',
  },
  {
    name: '评论列表',
    file: 'src/reviews/list.ts',
    symptom: '翻页时会出现重复的评论',
    cause: '新评论插入后页码发生偏移',
    fix: '用最后一条评论的编号翻页',
  },
  {
    name: '视频播放',
    file: 'src/player/buffer.ts',
    symptom: '切换清晰度时声音会中断',
    cause: '切换时清空了整个缓冲区',
    fix: '只替换还没有播放的部分',
  },
  {
    name: '库存同步',
    file: 'src/stock/sync.ts',
    symptom: '促销时会超卖',
    cause: '读取和扣减之间没有加锁',
    fix: '用一条带条件的更新语句扣减',
  },
  {
    name: '登录状态',
    file: 'src/auth/session.ts',
    symptom: '每隔一小时会退出登录',
    cause: '刷新令牌的请求没有带上旧令牌',
    fix: '过期前一分钟带着旧令牌刷新',
  },
]

const user = (text: string): PastItem => ({ type: 'userMessage', text })
const answer = (text: string): PastItem => ({ type: 'agentMessage', text })
/**
 * The phase sets a remark made during the work apart from the closing answer, which has none.
 */
const progress = (text: string): PastItem => ({ type: 'agentMessage', phase: 'commentary', text })
const thought = (text: string): PastItem => ({ type: 'reasoning', summary: [text] })

function command(line: string, output: string, exitCode = 0): PastItem {
  // Any exit code other than 0 counts as failed: the type check that ends with 2 and the test run
  // that ends with 1.
  const status = exitCode ? 'failed' : 'completed'
  // The line break is added here, so callers leave it off. A command without output still yields a
  // single line break.
  return { type: 'commandExecution', command: line, aggregatedOutput: `${output}\n`, exitCode, status }
}

/**
 * src/search/index.ts becomes src/search. Without a slash the index would be -1, and just the last
 * character would be cut off.
 */
const folderOf = (file: string) => file.slice(0, file.lastIndexOf('/'))
/**
 * src/cart/total.ts becomes src/cart/total.test.ts. The first .ts found is the one replaced, so
 * the path must not contain another before its ending.
 */
const testOf = (file: string) => file.replace('.ts', '.test.ts')

function findCause({ name, file, symptom, cause, fix }: Topic): PastItem[] {
  return [
    user(`${name}${symptom}。先找原因，不要改代码。`),
    thought(`「${symptom}」不是每次都出现，先看 ${file} 里和顺序、时间有关的部分。`),
    command(`git log --oneline -5 ${file}`, '8c41f0e 合并重复的判断\n51ab2d7 升级依赖\n0f9e6c3 首个版本'),
    command(
      `sed -n 1,80p ${file}`,
      `export async function load(query: Query) {\n  const rows = await fetchRows(query)\n  return rows.map(toView)\n}`,
    ),
    command(
      `rg -n "await" ${folderOf(file)}`,
      `${file}:12:  const rows = await fetchRows(query)\n${file}:31:  await save(rows)`,
    ),
    progress('已经能稳定复现，再确认一下是不是只有这一处。'),
    { type: 'webSearch', query: `${name} race condition typescript`, action: { type: 'search' } },
    command(`pnpm test ${folderOf(file)}`, ` ✓ ${testOf(file)} (6)\n Tests  6 passed    Time  0.94s`),
    thought(`原因可以确定：${cause}。`),
    answer(`原因找到了：**${cause}**。\n\n涉及的代码只有 \`${file}\` 一处。建议的做法是：${fix}。`),
  ]
}

function change({ name, file, fix }: Topic): PastItem[] {
  // Calls fetchLatest without importing it. The type check below fails on that very name, and the
  // second file change adds the import, so the three entries have to agree.
  const diff = `@@ -12,3 +12,5 @@\n-  const rows = await fetchRows(query)\n+  // ${fix}\n+  const rows = await fetchLatest(query)\n   return rows.map(toView)`
  return [
    user(`可以，按这个改：${fix}。`),
    thought('改动尽量小，保留现有的函数签名，调用的地方就不用动。'),
    { type: 'fileChange', status: 'completed', changes: [{ path: file, diff }] },
    command('pnpm tsc --noEmit', `${file}(15,9): error TS2304: Cannot find name 'fetchLatest'.`, 2),
    progress('漏了一个导入，补上。'),
    {
      type: 'fileChange',
      status: 'completed',
      changes: [{ path: file, diff: "@@ -1,2 +1,3 @@\n+import { fetchLatest } from '../data/latest'" }],
    },
    command('pnpm tsc --noEmit', ''),
    command(`pnpm test ${folderOf(file)}`, ` ✓ ${testOf(file)} (6)\n Tests  6 passed    Time  0.91s`),
    command('git diff --stat', ` ${file} | 5 ++++-\n 1 file changed, 4 insertions(+), 1 deletion(-)`),
    answer(`改好了：${fix}。${name}的 6 个测试都通过，改动一共 5 行。`),
  ]
}

function addTests({ name, file, symptom }: Topic): PastItem[] {
  // The same test path serves the edit, both test runs and the tool call.
  const test = testOf(file)
  // Shows the new test failing on the old code first. Stashing the source file alone leaves the
  // test in place, which gives 1 failed and 6 passed; once the stash is popped, all 7 pass.
  return [
    user(`再补上${name}的测试，覆盖这次的问题。`),
    thought(`测试要能重现「${symptom}」，在旧代码上必须失败。`),
    command(`sed -n 1,40p ${test}`, "import { test } from 'node:test'\nimport { load } from './index'"),
    {
      type: 'fileChange',
      status: 'completed',
      changes: [{ path: test, diff: `@@ -40,0 +41,6 @@\n+test('不再${symptom}', async () => {\n+  …\n+})` }],
    },
    progress('先在旧代码上运行，确认它会失败。'),
    command(
      `git stash push ${file} && pnpm test ${test}`,
      ` ✗ 不再${symptom}\n Tests  1 failed | 6 passed`,
      1,
    ),
    command('git stash pop', `On branch main\nChanges not staged for commit: ${file}`),
    command(`pnpm test ${test}`, ` ✓ ${test} (7)\n Tests  7 passed    Time  1.02s`),
    {
      type: 'mcpToolCall',
      server: 'ci',
      tool: 'run',
      arguments: { suite: test },
      result: { passed: 7 },
      status: 'completed',
    },
    answer(
      `新增一条测试。它在旧代码上失败，在新代码上通过：\n\n| 版本 | 结果 |\n|---|---|\n| 旧 | 1 失败，6 通过 |\n| 新 | 7 通过 |`,
    ),
  ]
}

/**
 * The three pages listed by the search are the ones opened next, and the answer sums up the same
 * three, so a page added to one place is needed in all of them.
 */
function review({ name, file }: Topic): PastItem[] {
  return [
    user('检查一下这次改动会不会影响别的地方。'),
    thought(`找出所有用到 ${file} 的地方，逐个确认。`),
    command(
      `rg -l "${folderOf(file).slice(4)}" src`,
      'src/pages/home.ts\nsrc/pages/detail.ts\nsrc/pages/admin.ts',
    ),
    command('sed -n 20,60p src/pages/home.ts', '  const view = await load({ page: 1 })\n  render(view)'),
    command('sed -n 8,44p src/pages/detail.ts', '  const view = await load({ id })\n  render(view[0])'),
    progress('前两处没有影响，管理页面会连续调用两次，再看一眼。'),
    command('sed -n 90,130p src/pages/admin.ts', '  await load({ page })\n  await load({ page: page + 1 })'),
    command('pnpm test', ' Test Files  38 passed\n Tests  412 passed    Time  9.37s'),
    command('pnpm build', 'vite v8 building for production…\n✓ built in 2.31s'),
    answer(
      `三个页面用到了${name}，都不受影响：\n\n- 首页和详情页只调用一次；\n- 管理页面依次调用，顺序不变。\n\n全部 412 个测试通过，构建正常。`,
    ),
  ]
}

/**
 * Repeats the symptom for the changelog and the fix for the commit. The hash 4e1c9ab in the commit
 * output has to return in the push, after the 8c41f0e known from the first turn.
 */
function writeNotes({ name, symptom, fix }: Topic): PastItem[] {
  return [
    user(`把${name}的改动写进更新说明，然后提交。`),
    thought('更新说明写给用户看，不提函数名。'),
    command('head -20 CHANGELOG.md', '# 更新说明\n\n## 未发布'),
    {
      type: 'fileChange',
      status: 'completed',
      changes: [{ path: 'CHANGELOG.md', diff: `@@ -3,0 +4 @@\n+- 修复：${name}${symptom}` }],
    },
    command('git add -A', ''),
    command('git status -s', 'M  CHANGELOG.md\nM  src'),
    progress('提交信息用一句话说明原因。'),
    command(
      `git commit -m "${name}：${fix}"`,
      `[main 4e1c9ab] ${name}：${fix}\n 3 files changed, 12 insertions(+), 2 deletions(-)`,
    ),
    command('git push', 'To git.example.net:acme/web.git\n   8c41f0e..4e1c9ab  main -> main'),
    answer(`已提交并推送。更新说明里加了一行：\n\n> 修复：${name}${symptom}`),
  ]
}
