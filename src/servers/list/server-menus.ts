import { drawMenu } from '../../navigation/menu'
import { closeForGood, openPage } from '../../shell/frame/dialog'
import { hooks } from '../../shell/hooks'
import { showServerDiagnostics } from '../access/diagnosis'
import { openSshKeys } from '../access/ssh-keys'
import { openServerAgent } from '../cross-server'
import { editServer, openServerWorkspace } from '../pages'
import { serverProfile } from '../profiles'
import type { WorkspaceTab } from '../workspace/state'
import { deleteServer } from './server-dialogs'

/** All that can be done with a server. */
export function serverOptions(id: string): void {
  const profile = serverProfile(id)
  if (!profile) return
  const tab = (name: WorkspaceTab) => () => openServerWorkspace(id, name)
  const back = () => (serverProfile(id) ? serverOptions(id) : closeForGood())
  drawMenu(openPage('server-options', profile.name), [
    {
      id: 'server-diagnose',
      icon: 'stethoscope',
      text: '诊断',
      choose: () => showServerDiagnostics(id, back),
    },
    { id: 'server-connector', icon: 'download', text: '连接服务 · 安装/更新', choose: tab('connection') },
    { id: 'server-performance', icon: 'activity', text: '性能统计', choose: tab('performance') },
    { id: 'server-advanced', icon: 'settings-2', text: '高级', choose: tab('advanced') },
    { id: 'server-keys', icon: 'key', text: 'SSH 密钥管理', choose: () => openSshKeys(id) },
    { id: 'server-edit', icon: 'pencil', text: '编辑', choose: () => editServer(id) },
    {
      id: 'server-delete',
      icon: 'trash-2',
      text: '删除',
      danger: true,
      choose: () => deleteServer(id, back),
    },
  ])
}

/** The ways into a server. */
export function serverConnectionChoice(id: string): void {
  const profile = serverProfile(id)
  if (!profile) return
  drawMenu(openPage('server-connection', profile.name), [
    {
      id: 'choice-ssh',
      icon: 'terminal',
      text: 'SSH',
      choose() {
        closeForGood()
        return hooks.openServerTerminal?.(id)
      },
    },
    {
      id: 'choice-tmux',
      icon: 'panels-top-left',
      text: 'tmux 连接',
      disabled: profile.remoteSystem === 'windows',
      choose: () => hooks.showTmuxConnections?.(id),
    },
    { id: 'choice-agent', icon: 'agent-codex', text: 'Agent', choose: () => openServerAgent(id) },
  ])
}
