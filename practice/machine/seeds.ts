import type { ServerSeed } from './seed'

/** The active one: the demonstration world behind a tunnel. */
export const practiceServer: ServerSeed = {
  id: 'practice',
  name: '练习服务器',
  profile: { projectRoot: '/srv/apps' },
}

/** Under `npm start` its shell and its files are real. */
export const thisComputer: ServerSeed = {
  id: 'this-computer',
  name: '这台电脑（练习）',
  trusted: false,
  connector: {
    version: '1.3.0',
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

/** The servers that `npm start` lists. */
export const practiceServers: ServerSeed[] = [practiceServer, thisComputer]
