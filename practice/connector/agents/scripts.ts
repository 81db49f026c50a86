/*
 * Decides which script answers a message. The table pairs a word and its description with a
 * script, and chooseScript tests fixed beginnings of the text before it looks into the table. If
 * no word matches, the message's goal decides between working towards it and a brief answer.
 */
import type { MessageBody } from '../../../src/shell/types'
import { approval, form, questions } from './asking'
import { backgroundWork } from './background'
import { fixBug, searchWeb, useTools } from './coding'
import { handOn } from './handing-on'
import { linkFiles } from './linking'
import { carryOutPlan, changeSetting, pursueGoal } from './planning'
import { subAgents } from './team'
import { changeCodexFile, disconnect, fail, longRun, retry, takeBack } from './trouble'
import type { Script } from './turn'
import { answerBriefly, proposePlan, writeReport } from './writing'

/** The first word that a message contains chooses what the agent does. */
export const scripts: { word: string; about: string; script: Script }[] = [
  { word: '审批', about: '请求执行一条命令，等你允许或拒绝', script: approval },
  { word: '提问', about: '问你两个问题，等你回答', script: questions },
  { word: '表单', about: '由 MCP 服务请你填写一张表单', script: form },
  { word: '报告', about: '流式写一篇长回答：标题、列表、表格、代码、公式、流程图', script: writeReport },
  { word: '计划', about: '先给出计划，由你决定是否执行', script: proposePlan },
  { word: '修复', about: '思考、改文件、跑测试，逐步完成一份任务计划', script: fixBug },
  { word: '搜索', about: '搜索网页后回答', script: searchWeb },
  { word: '工具', about: '调用 MCP 工具', script: useTools },
  { word: '子代理', about: '启动两个子代理分头工作，点击状态行可以看它们的对话', script: subAgents },
  {
    word: '后台',
    about: '（Claude Code）运行一条长命令和一个工作流，在「任务」里查看',
    script: backgroundWork,
  },
  { word: '转派', about: '（群聊里）提交一份公共资产，再请下一位成员核对', script: handOn },
  { word: '改配置', about: '从外部修改 Codex 的配置，模型聚合页会发现它', script: changeCodexFile },
  { word: '十分钟', about: '连续工作十分钟，可以排队、补充和中断', script: longRun },
  { word: '重试', about: '模型暂时繁忙，重试后继续', script: retry },
  { word: '失败', about: '执行失败', script: fail },
  { word: '断线', about: 'Agent 连接中断，下一条消息会重新连接', script: disconnect },
  { word: '回退', about: '撤回上一条消息和它之后的全部内容', script: takeBack },
  { word: '链接', about: '给出文件、目录、本机服务和网页的链接，稍后修改其中一个文件', script: linkFiles },
]

export function chooseScript({ text, goal }: MessageBody): Script {
  // Comes before the table, because the text of a plan may well contain one of its words.
  if (text.startsWith('请按以下已确认的计划实施')) return carryOutPlan
  // The space or equals sign is required: `/fast on` changes a setting, while `/fast` alone goes
  // on to the table.
  if (/^\/(config autoCompact=|autocompact |fast )/.test(text)) return changeSetting
  // The table's order decides, not the position in the message: a text with both 搜索 and 修复 runs
  // fixBug, which stands earlier.
  return scripts.find(({ word }) => text.includes(word))?.script ?? (goal ? pursueGoal : answerBriefly)
}
