/**
 * Holds the text files of a sample web project as strings: notes, source code in several
 * languages, scripts, a table and a generated log. They are data and are not run here, but they
 * refer to one another by path and name, so renaming something in one may call for a change in
 * another. Backticks and the sequence that opens an interpolation are escaped within the template
 * literals.
 */
export const readme = `# acme-web

商城的网页端。登录回调的实现见 [src/auth/callback.ts](src/auth/callback.ts)，上线步骤见[部署说明](docs/部署说明.md)。

## 登录为什么会失败

设单次往返成功的概率为 $p$，重试 $n$ 次之后的成功率是

$$
P(n) = 1 - (1 - p^2)^{n+1}
$$

\`\`\`mermaid
flowchart TD
  A[用户点击登录] --> B{10 秒内有回应？}
  B -->|有| C[登录成功]
  B -->|没有| D[沿用 state 重试]
  D --> B
\`\`\`

## 开始

\`\`\`sh
pnpm install
pnpm dev
\`\`\`

## 资料

| 文件 | 内容 |
|---|---|
| [登录超时报告](docs/登录超时报告.pdf) | PDF，三页 |
| [合同](docs/合同（加密）.pdf) | PDF，密码是 \`vantle\` |
| [发布方案](docs/发布方案.docx) | Word，有一张很宽的表 |
| [季度回顾](docs/季度回顾.pptx) | 幻灯片 |
| [登录统计](docs/登录统计.xlsx) | 工作簿 |
| [封面](public/cover.png) | 图片 |
| [模型](models) | 目录：STL、OBJ、STEP、IGES、BREP |
`

/**
 * The links try a path up from the folder, an absolute path and the way back to the readme; the
 * relative ones hold only one folder below the project's root.
 */
export const deployNotes = `# 部署说明

1. 运行 [deploy.sh](../scripts/deploy.sh)；
2. 确认 [/etc/hosts](/etc/hosts) 里有内网数据库；
3. 回到[项目说明](../README.md)。
`

/**
 * The sample tries at most three times and always with the same state. Any error other than a
 * network error ends the loop at once.
 */
export const callback = `import { exchange, isNetworkError } from './exchange'
import { startSession } from './session'

/**
 * 登录回调：用授权码换取令牌。
 * 弱网下要走两次往返，所以网络错误会重试。
 */
export async function callback(url: URL): Promise<void> {
  const code = url.searchParams.get('code')
  const state = url.searchParams.get('state')
  if (!code || !state) throw new Error('授权没有完成，请重新登录')

  for (let attempt = 1; ; attempt++) {
    try {
      return startSession(await exchange(code, { state, timeout: 10_000 }), { remember: true, origin: url.origin })
    } catch (error) {
      if (attempt === 3 || !isNetworkError(error)) throw error
    }
  }
}
`

/**
 * The address has no code, so callback throws before it calls exchange; toThrow needs only a part
 * of the message.
 */
export const callbackTest = `import { callback } from './callback'

test('缺少授权码时不发请求', async () => {
  await expect(callback(new URL('https://shop.example/callback'))).rejects.toThrow('授权没有完成')
})
`

export const session = `export function startSession(token: string, { remember = false } = {}): void {
  const storage = remember ? localStorage : sessionStorage
  storage.setItem('token', token)
}
`

export const total = `/** 金额以分计。 */
export const total = (items: { price: number; count: number }[]) =>
  items.reduce((sum, { price, count }) => sum + price * count, 0)
`

/**
 * The column names must match the head of the table in loginTimeouts. The percent sign is cut off
 * before the conversion, so 18.3% is read as 18.3.
 */
export const loginStats = `"""按网络类型统计登录失败率。"""
import csv
from pathlib import Path


def failure_rates(path: Path) -> dict[str, float]:
    with path.open(encoding="utf-8") as file:
        return {row["网络"]: float(row["失败率"].rstrip("%")) for row in csv.DictReader(file)}


if __name__ == "__main__":
    for network, rate in failure_rates(Path("docs/login-timeout.csv")).items():
        print(f"{network:<12}{rate:5.1f}%")  # 对齐成两列
`

/**
 * The backslash keeps TypeScript from filling in the shell's own default, while $target needs
 * none, as no brace follows it. Because of set -e a failed build stops the script before rsync
 * deletes anything.
 */
export const deployScript = `#!/usr/bin/env bash
# 构建并发布到指定的环境。
set -euo pipefail

target="\${1:-staging}"
pnpm build
rsync -a --delete dist/ "deploy@$target:/srv/www/"
`

/**
 * Written with escapes because a line break typed into a template literal always becomes a bare
 * \n, and this sample needs \r\n.
 */
export const windowsScript = '@echo off\r\nrem 在 Windows 上启动开发服务\r\npnpm install\r\npnpm dev\r\n'

export const workflow = `name: 测试
on: [push]
jobs:
  test:
    runs-on: linux
    steps:
      - run: pnpm install --frozen-lockfile
      - run: pnpm test # 大约四分钟
`

/**
 * Multiplying before dividing loses only the last fraction: 199 cents at 19 percent are 23681 /
 * 100, thus 236.
 */
export const invoice = `package billing

// Total 返回含税金额，以分计。
func Total(cents []int64, taxPercent int64) (sum int64) {
	for _, amount := range cents {
		sum += amount
	}
	return sum * (100 + taxPercent) / 100
}
`

export const loginTimeouts = '网络,耗时,失败率\nWi-Fi,0.4,0.1%\n4G 弱信号,4.7,18.3%\n'

/** More lines than the reader shows, and more bytes than the host sends. */
export function accessLog(): string {
  const line = (index: number) =>
    `10.0.${index % 7}.${index % 251} GET /api/${index % 9 ? 'cart 200' : 'login 504'} ${(index * 37) % 900}ms\n`
  return Array.from({ length: 12_000 }, (_, index) => line(index)).join('')
}
