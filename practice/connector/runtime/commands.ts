/*
 * Offers the command catalogue of a Claude Code session, which is built once from two text tables
 * when the module loads and is the same for each session. A plain request gets it at once; one
 * with refresh waits first and gets a report of the reload too. What differs by session is
 * runtime.reloaded, which decides whether a reload of the sub-agents is held back.
 */
import { pause } from '../../../src/shell/pause'
import { type Answers, Refusal, sessionOf } from '../world'

// What Claude Code can be asked to run: its own commands, those of the project, and its sub-agents.

const builtIn = `
add-dir 添加一个工作目录
agents 管理子代理
autocompact 设置自动压缩窗口
clear 清空对话，重新开始|reset new
compact 整理上下文，保留摘要
config 查看或修改原生设置|settings
context 查看上下文占用
cost 查看本次会话的费用
diff 查看尚未提交的改动
doctor 检查安装和配置
effort 设置思考强度
export 导出当前对话
fast 开启或关闭快速模式
goal 设置持续目标
help 查看可用的命令
hooks 管理 Hook
init 为项目生成说明文件
mcp 管理 MCP 服务
memory 编辑记忆文件
model 切换模型
permissions 管理工具权限|allowed-tools
plan 进入计划模式
plugin 管理插件
rename 重命名会话
review 审查一个合并请求
security-review 检查改动中的安全问题
status 查看版本、模型和连接
tasks 查看后台任务
usage 查看用量与限额`

const ofProject = `
backfill 回填一段日期的数据
changelog 根据提交生成更新说明
check-encoding 找出不是 UTF-8 的文件
cleanup 清理临时文件和过期分支
commit 按团队约定写提交说明|ci
dedupe 合并重复的记录
deploy 部署到预发布环境|ship
docs 为改动补上文档
dry-run 试运行导入，不写数据库
explain 解释一段代码
fixtures 生成测试数据
lint 修复格式和静态检查问题
migrate 编写数据库迁移
oncall 整理值班交接
perf 找出最慢的查询
postmortem 起草故障复盘
release 准备一次发布
rollback 回滚上一次部署
schema 对比两个环境的表结构
test 运行受影响的测试
translate 翻译界面文案
triage 给新问题分类
upgrade 升级依赖并运行测试
weekly 汇总本周的工作`

/** Lines of "name description|aliases". */
function commandsOf(table: string, builtin: boolean) {
  // Without the trim, the line break after the opening backtick would give an empty first line,
  // which the pattern doesn't match, and loading would throw.
  return table
    .trim()
    .split('\n')
    .map(line => {
      // The name ends at the first blank and the description at the bar, so the line for clear
      // yields the aliases reset and new. With no bar the last group is empty and the list of
      // aliases too.
      const [, name, description, aliases] = /^(\S+) ([^|]+)\|?(.*)$/.exec(line)!
      return { name, description, aliases: aliases ? aliases.split(' ') : [], builtin }
    })
}

const commands = [
  ...commandsOf(builtIn, true),
  ...commandsOf(ofProject, false),
  { name: 'fix-issue', argumentHint: '<问题编号>', builtin: false },
]

const agents = [
  { name: 'explorer', description: '只读地搜索代码，回答“在哪里、为什么”', model: 'claude-small' },
  { name: 'planner', description: '先写计划，不改文件', model: 'claude-large' },
  { name: 'reviewer', description: '审查改动，指出缺陷和遗漏的测试' },
  { name: 'tester', description: '补写并运行测试', model: 'claude-small' },
  { name: 'writer', description: '把技术说明改写给非技术同事看' },
]

export const commandAnswers: Answers = {
  'POST /sessions/:sid/commands': async (world, { params, body, signal }) => {
    const { runtime, state } = sessionOf(world, params.sid)
    if (state.agent !== 'claude') throw new Refusal(400, '只有 Claude Code 会话有命令目录')
    if (!body.refresh) return { commands, agents }
    await pause(700 / world.speed, signal)
    // A plugin has brought tools with it since the session began.
    if (body.scope === 'agents' && !body.force && !runtime.reloaded) {
      // A held reload tells what would change and leaves the flag alone, so the same request is
      // held again until it comes with force.
      const cacheImpact = {
        addedMcpServers: ['wiki', 'metrics'],
        removedMcpServers: [],
        lspToolChange: false,
      }
      return { commands, agents, reload: { status: 'held', cacheImpact, errorCount: 0, cacheChecked: true } }
    }
    // Only the agents scope sets the flag. Refreshing with another scope reports a reload but
    // doesn't lift the hold.
    runtime.reloaded ||= body.scope === 'agents'
    return { commands, agents, reload: { status: 'reloaded', errorCount: 0, cacheChecked: true } }
  },
}
