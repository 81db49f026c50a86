/*
 * Turns the host's report on the configuration file into a card with the current source and model,
 * the state of the backup and two actions. It holds no state: the caller passes the report,
 * whether models exist and the callbacks. The same conditions that disable the buttons also feed
 * the sentence that explains them.
 */
import { html } from 'lit-html'
import { disclosure } from '../shell/frame/disclosure'
import { icon } from '../shell/frame/icons'
import { iconButton } from '../shell/frame/parts'
import type { GatewayConfigStatus } from './gateway-host'
import { modelIdView } from './model-id'

/**
 * A provider that isn't listed here, or none at all, gets the badge for an unverified source.
 */
const providers = new Map([
  ['vantle', 'Vantle'],
  ['ccswitch', 'CC Switch'],
  ['none', '原生配置'],
])

interface StatusActions {
  detecting: boolean
  detect(): void
  confirm(restoring: boolean): void
}

/** What Codex's own configuration points at, and the ways to change that. */
export function statusCard(status: GatewayConfigStatus, hasModels: boolean, actions: StatusActions) {
  const { hasBackup, drift, restoreConflictSupported } = status
  // The fallback text has no slash, so modelIdView puts it whole into its second part.
  const model = status.model || '未指定模型'
  const why = reasons(status, hasModels)
  const details = () => html`<p class="note">${status.evidence}</p>
    <p class="facts"><span class="note">配置文件</span><span class="mono">${status.configPath}</span></p>`
  // Drift blocks switching to the gateway, but blocks restoring just where the host can't handle
  // the conflict. With models, a backup and drift but no conflict support, both buttons are
  // disabled.
  return html`<section class="sheet card gateway-status">
    <header>
      <h2>当前配置</h2>
      ${iconButton({ icon: 'refresh-cw', title: '重新检测', spinning: actions.detecting, click: actions.detect })}
    </header>
    <p>
      <span class="badge">${providers.get(status.provider ?? '') ?? '来源待核对'}</span>
      <span title=${model}>${modelIdView(model)}</span>
    </p>
    <p class="note">
      ${icon(hasBackup ? 'shield-check' : 'archive')}${hasBackup ? '原始配置已备份 · 可还原' : '使用 Vantle 时自动备份原配置'}
    </p>
    <div class="button-pairs">
      <button class="command ${hasModels ? 'primary' : ''}" type="button" aria-describedby="gateway-reasons"
        ?disabled=${!hasModels || drift} @click=${() => actions.confirm(false)}>使用 Vantle</button>
      <button class="command" type="button" aria-describedby="gateway-reasons"
        ?disabled=${!hasBackup || (drift && !restoreConflictSupported)}
        @click=${() => actions.confirm(true)}>还原配置</button>
    </div>
    <p id="gateway-reasons" class="note" ?hidden=${!why}>${why}</p>
    ${disclosure({ summary: '配置详情', content: details })}
  </section>`
}

/**
 * Gives the text to which both buttons point with aria-describedby; an empty result hides the
 * paragraph.
 */
function reasons(
  { drift, restoreConflictSupported, hasBackup }: GatewayConfigStatus,
  hasModels: boolean,
): string {
  // Drift comes first and replaces the other reasons, since it stands in the way even when models
  // and a backup exist.
  if (drift) {
    return restoreConflictSupported
      ? '当前配置有外部修改；还原前将另存当前配置，需要再次确认。'
      : '当前配置有外部修改，请更新连接服务后使用备份还原。'
  }
  // Without models and without a backup both sentences appear, joined by a space; with both
  // present the filter leaves nothing and the result is empty.
  return [
    !hasModels && '使用 Vantle：先迁移或添加供应商，并保存至少一个模型。',
    !hasBackup && '还原配置：尚无 Vantle 覆盖前备份。',
  ]
    .filter(Boolean)
    .join(' ')
}
