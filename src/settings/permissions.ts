import { html } from 'lit-html'
import { iconButton } from '../shell/frame/parts'
import { bridgeRecord } from '../shell/host'
import { attempt, heading, type Section } from './section'

interface Permission {
  kind: 'notifications' | 'battery' | 'app'
  title: string
  status: string
  /** The user should see to it. */
  lacking?: boolean
  description: string
}

/** What the phone's system lets the app do. The native part has it drawn again when the user comes back. */
export const permissions: Section =
  ({ draw }) =>
  () => {
    const refresh = iconButton({
      id: 'refresh-permissions',
      icon: 'refresh-cw',
      title: '重新检测',
      click: draw,
    })
    return html`
      ${heading('shield-check', '权限与后台运行', { end: refresh })}
      <div class="sheet settings">${permissionRows().map(permissionView)}</div>
      <p class="note">网络访问由系统自动授予。图片和文件由系统选择器授权读取，无需全部文件或相册访问权限。启用 SSH 保持连接后，前台服务、唤醒锁和 Wi-Fi 锁用于维持后台连接，会增加耗电。</p>`
  }

function permissionRows(): Permission[] {
  const { notifications, batteryUnrestricted } = bridgeRecord('permissions')
  const known = notifications !== undefined || batteryUnrestricted !== undefined
  const state = (granted: boolean | undefined, yes: string, no: string) =>
    known ? { status: granted ? yes : no, lacking: !granted } : { status: '仅 Android 可检测' }
  return [
    {
      kind: 'notifications',
      title: '任务通知',
      ...state(notifications, '已允许', '未允许'),
      description: '用于任务完成、等待回答和审批提醒。',
    },
    {
      kind: 'battery',
      title: '电池后台限制',
      ...state(batteryUnrestricted, '不受限制', '受系统限制'),
      description: '减少持续监控被系统暂停；远端任务不受手机退出影响。',
    },
    {
      kind: 'app',
      title: '自启动与后台运行',
      status: '由系统管理',
      description: '可在应用详情中检查自启动和后台运行，具体选项因手机系统而异。',
    },
  ]
}

function permissionView({ kind, title, status, lacking, description }: Permission) {
  return html`<div class="permission" data-kind=${kind}>
    <div class="words">
      <b>${title}<span class="badge ${lacking ? 'wait' : ''}">${status}</span></b>
      <small>${description}</small>
    </div>
    ${iconButton({
      icon: 'external-link',
      title: `打开${title}设置`,
      disabled: !globalThis.Native?.openPermissionSettings,
      click: () => attempt(() => globalThis.Native?.openPermissionSettings?.(kind)),
    })}
  </div>`
}
