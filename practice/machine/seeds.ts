import type { ServerSeed } from './seed'
import { latestTools } from './setup/records'
import { wellUsed } from './setup/well-used'

/** The active one: the demonstration world behind a tunnel. */
export const practiceServer: ServerSeed = {
  id: 'practice',
  name: '练习服务器',
  profile: { projectRoot: '/srv/apps' },
  setup: wellUsed,
}

/** Under `npm start` its shell and its files are real. */
export const thisComputer: ServerSeed = {
  id: 'this-computer',
  name: '这台电脑（练习）',
  trusted: false,
  connector: {
    version: '1.3.0',
    cli: 'none',
    projects: [{ id: 'notes', name: 'notes', path: '/home/deploy/notes' }],
    sessions: [
      {
        id: '5f0c2b7e9a1d4c3886e1f0a4b7d92c61',
        title: '整理本周笔记',
        status: 'completed',
        items: [
          { type: 'userMessage', content: [{ type: 'text', text: '把本周的笔记按主题整理一下' }] },
          {
            type: 'agentMessage',
            text: '已分成 **发布**、**性能** 和 **招聘** 三个主题，目录写在 `README.md`。',
          },
        ],
      },
      {
        id: 'a83d61f2c07b4e59b2c48d1e6f3a9075',
        title: '写一个备份脚本',
        agent: 'claude',
        status: 'completed',
        items: [
          { type: 'userMessage', content: [{ type: 'text', text: '每天把笔记打包一份，只保留最近七天的' }] },
          { type: 'agentMessage', text: '写好了 `backup.sh`：按日期命名，打包成功后才清理七天前的备份。' },
        ],
      },
    ],
  },
}

/** Nothing on it, not even Python, and nobody has seen its host key. */
export const bareServer: ServerSeed = {
  id: 'bare',
  name: '新服务器（练习）',
  trusted: false,
  connector: null,
  setup: { tools: {} },
}

export const deadServer: ServerSeed = {
  id: 'dead',
  name: '旧机房（练习）',
  reachable: false,
  connector: { sessions: [] },
}

const { python, codex, node, npm, docker } = latestTools

/** Its connector is an older one, and updates itself in the background. One of its answers is unread. */
export const windowsServer: ServerSeed = {
  id: 'windows',
  name: 'Windows 工作站（练习）',
  system: 'windows',
  setup: {
    tools: { python, codex, node, npm, docker },
    containers: [{ name: 'sqlserver', image: 'mssql/server:2022', running: true, ports: '1433->1433/tcp' }],
    updatesInBackground: true,
  },
  connector: {
    version: '1.2.6',
    cli: 'windows',
    projects: [{ id: 'cashier', name: 'cashier', path: 'C:\\Users\\deploy\\cashier' }],
    sessions: [
      {
        id: 'c41e8b07d2f94a6385b3e7a90d5f1c28',
        title: '小票打印乱码',
        status: 'completed',
        items: [
          { type: 'userMessage', content: [{ type: 'text', text: '小票上的中文是乱码，查一下原因' }] },
          { type: 'agentMessage', text: '打印机只认 GBK，程序发的是 UTF-8。已在 `Receipt.cs` 里转码。' },
        ],
      },
    ],
  },
}

/** The servers that `npm start` lists. */
export const practiceServers: ServerSeed[] = [
  practiceServer,
  thisComputer,
  bareServer,
  deadServer,
  windowsServer,
]
