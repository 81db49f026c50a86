/*
 * Asks the owner for the terms of a new share, creates it and then shows its address and token.
 * The dialog's fields are bound to one edited form, whose values `create` turns into the request.
 * On success the answer goes straight to `showCreated`, which opens the next page with it.
 */
import { html } from 'lit-html'
import { openPage } from '../shell/frame/dialog'
import { disclosure } from '../shell/frame/disclosure'
import { choiceField, optionsOf, textField } from '../shell/frame/fields'
import { icon } from '../shell/frame/icons'
import { commandButton } from '../shell/frame/parts'
import { hooks } from '../shell/hooks'
import { editedForm } from '../shell/sync/edited-form'
import type { CreatedShare, ShareRole } from './records'
import { capabilitiesOf, shareCapabilityFields } from './share-capabilities'
import { copyField, limitField } from './share-fields'
import { readSharing, type SessionSharing, shareCreation } from './shares'

const roles: Record<ShareRole, string> = {
  collaborate: '协作 · 可继续会话',
  view: '只读 · 查看历史和实时回复',
}

export function createSessionShare(sharing: SessionSharing): void {
  const { sid, maxControllers, serviceUrl } = sharing
  // An empty access address falls back to the service address, too. With neither, the page says
  // that the share is reachable only on the host itself.
  const accessUrl = sharing.accessUrl || serviceUrl
  const page = openPage('create-session-share', '创建共享', { session: sid })
  // Hours and limit are strings here because text fields edit them; `create` makes numbers of
  // them. Only the limit varies, so the same function serves the first values and those read again
  // from the host.
  const blank = (limit: number) => ({
    name: '研究协作',
    role: 'collaborate' as string,
    hours: '24',
    limit: String(limit),
    capabilities: capabilitiesOf(),
  })
  // The limit is that of the whole session: another device may set it meanwhile.
  const edited = editedForm(blank(maxControllers), async () => blank((await readSharing(sid)).maxControllers))
  // Made once for the dialog, so a second attempt after a failure goes through the same function
  // as the first.
  const createShare = shareCreation(sharing)

  function create(): Promise<CreatedShare> {
    return edited.save(({ name, role, hours, limit, capabilities }) => {
      // "24" becomes 24. An empty string would become 0, which lies outside the 1 to 720 hours
      // that the field declares.
      const numbers = { expires_hours: Number(hours), max_controllers: Number(limit) }
      return createShare({ name: name.trim(), role: role as ShareRole, ...numbers, capabilities })
    })
  }

  // The created share is handed on as the host answered it, because the token is in that answer.
  const submit = (event: Event) => page.change(event, create, created => showCreated(sid, created))

  function draw(): void {
    // These two are bound ahead of the template since their fields take the value and the change
    // function as separate arguments; the others spread the whole binding.
    const limit = edited.bind('limit', draw)
    const capabilities = edited.bind('capabilities', draw)
    page.draw(html`<form @submit=${submit}>
      ${textField({
        id: 'share-name',
        label: '名称',
        ...edited.bind('name', draw),
        maxLength: 60,
        required: true,
        plain: true,
      })}
      <p class="note share-addresses">${accessUrl ? `共享入口：${accessUrl}` : '访问范围：会话所在主机本地'}</p>
      ${choiceField({
        id: 'share-role',
        label: '权限',
        ...edited.bind('role', draw),
        options: optionsOf(roles),
      })}
      <div class="field-pair">
        ${textField({
          id: 'share-hours',
          label: '有效期（小时）',
          ...edited.bind('hours', draw),
          range: { min: 1, max: 720 },
          required: true,
        })}
        ${limitField('协作人数上限', limit.value, limit.change)}
      </div>
      <div class="banner">
        ${icon('shield-alert')}<div>协作访客使用当前 Agent 的工具权限，可运行命令。仅向可信参与者开放。</div>
      </div>
      ${disclosure({
        summary: '开放能力',
        content: () => shareCapabilityFields(capabilities.value, capabilities.change),
      })}
      <div class="dialog-actions">
        ${commandButton({ text: '返回', click: () => hooks.showSessionSharing?.(sid) })}
        ${commandButton({ id: 'share-submit', text: '创建共享', primary: true })}
      </div>
    </form>`)
  }
  draw()
}

/**
 * Works from the answer alone and reads nothing again. The token goes into a password field, next
 * to the address that guests need with it.
 */
function showCreated(sid: string, { url = '', token }: CreatedShare): void {
  openPage('session-share-created', '共享已创建', { session: sid }).draw(html`
    ${copyField('访问地址', url)}
    ${copyField('共享令牌', token, 'password')}
    <div class="dialog-actions">
      ${commandButton({ text: '管理共享', primary: true, click: () => hooks.showSessionSharing?.(sid) })}
    </div>`)
}
