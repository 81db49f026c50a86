/*
 * Offers links for the user to open, then changes one of the linked files on the practice disk and
 * reports the edit.
 */
import { projectRoot } from '../disk/contents'
import type { Turn } from './turn'

/** Answers with links of every kind, and changes a file after a while: time enough to begin editing it. */
export async function linkFiles(turn: Turn): Promise<void> {
  // In a project elsewhere, relative paths would miss these files, so the links become absolute.
  const base = turn.projectPath === projectRoot ? '' : `${projectRoot}/`
  await turn.say(`这些都可以点开：

- 项目里的文件：[callback.ts](${base}src/auth/callback.ts)、[README](sandbox:${projectRoot}/README.md)、[封面](${base}public/cover.png)
- 文档和模型：[报告](${base}docs/登录超时报告.pdf)、[回顾](${base}docs/季度回顾.pptx)、[齿轮](${base}models/齿轮.stl)
- 项目之外：文件 [/etc/hosts](file:///etc/hosts)，目录 [/var/log/acme](/var/log/acme)
- 主机上的服务：localhost:5173/login?from=agent
- 网页：[RFC 9700](https://www.rfc-editor.org/rfc/rfc9700)

二十秒后我会修改 \`callback.ts\`。现在打开它来编辑，到时保存就会被拒绝。`)
  await turn.pause(20_000)
  const path = `${projectRoot}/src/auth/callback.ts`
  const note = '// Agent：重试次数待确认。'
  // Read only after the wait, so whatever was saved meanwhile is kept and the note goes behind it.
  turn.disk.write(path, `${new TextDecoder().decode(await turn.disk.read(path))}${note}\n`)
  await turn.edit([{ path: `${base}src/auth/callback.ts`, diff: `@@ -20,0 +21 @@\n+${note}` }])
  await turn.say('已在 `callback.ts` 的末尾加了一行注释。')
}
