/*
 * Holds the labels, defaults and check boxes for what a share opens to guests. The set of flags
 * stays with the caller, who gets a whole new one for each tick.
 */
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { ShareCapabilities } from '../shell/types'

/**
 * The boxes are drawn in the order of these keys, and the type demands a label for every
 * capability.
 */
export const shareCapabilityLabels: Record<keyof ShareCapabilities, string> = {
  session_settings: '会话设置 · 模型、强度、执行/计划',
  permission_settings: '权限配置 · 审批与沙箱',
  goals: '目标模式',
  web_search: '联网选项',
  file_resources: '查看链接文件 · 只读预览会话中的项目文件',
}

/** All five flags: one that the host has not named is as in a new share. */
export function capabilitiesOf(named: Partial<ShareCapabilities> = {}): ShareCapabilities {
  // Defaults replace only what is undefined: `{ goals: false }` keeps goals off, while session
  // settings and web search come out true.
  const { session_settings = true, permission_settings = false, goals = true } = named
  const { web_search = true, file_resources = false } = named
  return { session_settings, permission_settings, goals, web_search, file_resources }
}

export function shareCapabilityFields(
  values: ShareCapabilities,
  change: (values: ShareCapabilities) => void,
) {
  // The new value is the opposite of the one drawn, not read from the box. So the caller must
  // redraw after `change`, or a second click would report the same set again.
  const box = (key: keyof ShareCapabilities) => html`<label>
    <input class="tick" type="checkbox" name=${key} .checked=${live(values[key])}
      @change=${() => change({ ...values, [key]: !values[key] })}>${shareCapabilityLabels[key]}
  </label>`
  return html`<fieldset class="share-capabilities">
    <legend>开放能力</legend>
    ${(Object.keys(shareCapabilityLabels) as (keyof ShareCapabilities)[]).map(box)}
  </fieldset>`
}
