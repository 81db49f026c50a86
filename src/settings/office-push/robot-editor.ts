import { html, nothing } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { errorText } from '../../shell/errors'
import { choiceField, optionsOf } from '../../shell/frame/fields'
import { toast } from '../../shell/frame/notices'
import { commandButton, errorLine } from '../../shell/frame/parts'
import { keyed } from '../../shell/frame/repeat'
import { guardWriting } from '../../shell/frame/unsaved'
import { editedForm } from '../../shell/sync/edited-form'
import { messageId } from '../../shell/text'
import type { ProjectRecord } from '../../shell/types'
import {
  type OfficePushDestination,
  platforms,
  pushEvents,
  type RobotWrite,
  readOfficePush,
  removeRobot,
  saveRobot,
} from './robots'

interface Editing {
  /** Absent for a new one. */
  robot?: OfficePushDestination
  signal: AbortSignal
  draw(): void
  isOpen(): boolean
  /** `changed`: the host's list is another now. */
  close(changed: boolean): void
}

const kept = '已保存，留空保留'

/** The form for one robot. What is typed lives in its fields alone, the webhook and the secret above all. */
export function robotEditor({ robot, signal, draw, isOpen, close }: Editing) {
  // The same for every save: trying again makes no second robot.
  const id = robot?.id ?? messageId()
  const chosen = { platform: robot?.platform ?? 'feishu', project: robot?.project ?? '' }
  let running: 'save' | 'remove' | undefined
  let removalAsked = false
  let error = ''
  const edited = editedForm(writeOf(robot), async () => {
    if (!robot) return {}
    const now = (await readOfficePush()).destinations.find(other => other.id === id)
    if (!now) throw new Error('这个机器人已在别处移除')
    return writeOf(now)
  })
  const guard = (form?: Element) => form && guardWriting(form, signal)

  async function request(kind: typeof running, work: () => Promise<void>): Promise<void> {
    if (running) return
    running = kind
    error = ''
    draw()
    try {
      await work()
      close(true)
    } catch (failure) {
      if (isOpen()) error = errorText(failure)
      else toast(errorText(failure))
    }
    running = undefined
    draw()
  }

  function save(event: Event, projects: ProjectRecord[]): void {
    event.preventDefault()
    const write = robotWrite(new FormData(event.target as HTMLFormElement), chosen)
    const complete = write.name && write.events.length && projects.some(({ id }) => id === write.project)
    void request('save', async () => {
      if (!complete) throw new Error('请填写名称、项目并选择至少一种事件')
      edited.enter(write)
      await edited.save(form => saveRobot(id, form as RobotWrite))
    })
  }

  function remove(): void {
    if (removalAsked) void request('remove', () => removeRobot(id))
    removalAsked = true
    draw()
  }

  function choose(name: keyof typeof chosen) {
    return (value: string) => {
      Object.assign(chosen, { [name]: value })
      draw()
    }
  }

  function buttons() {
    const disabled = Boolean(running)
    const removal = commandButton({
      id: 'remove-robot',
      text: removalAsked ? '确认移除并取消待投递通知' : '移除机器人',
      danger: true,
      disabled,
      spinning: running === 'remove',
      click: remove,
    })
    return html`
      <div class="field-pair">
        ${commandButton({ text: '取消', disabled, click: () => close(false) })}
        ${commandButton({ text: '保存', primary: true, disabled, spinning: running === 'save' })}
      </div>
      ${robot ? keyed(removalAsked, removal) : nothing}`
  }

  return (projects: ProjectRecord[]) => {
    const signs = chosen.platform !== 'wecom'
    return html`<form id="robot-editor" class="sheet" ${ref(bringIntoView)} ${ref(guard)}
      @submit=${(event: Event) => save(event, projects)}>
      <label class="field">名称
        <input name="name" required maxlength="80" autocomplete="off" value=${robot?.name ?? ''}>
      </label>
      <div class="field-pair">
        ${choiceField({
          label: '平台',
          value: chosen.platform,
          options: optionsOf(platforms),
          disabled: Boolean(robot),
          change: choose('platform'),
        })}
        ${choiceField({
          label: '项目',
          prompt: '选择项目',
          value: chosen.project,
          options: projects.map(({ id, name }) => ({ value: id, text: name })),
          change: choose('project'),
        })}
      </div>
      <label class="field">Webhook
        <input name="webhook" type="password" autocomplete="new-password" maxlength="2048" ?required=${!robot}
          placeholder=${robot ? kept : '官方机器人 Webhook'}>
      </label>
      <label class="field" ?hidden=${!signs}>签名密钥
        <input name="secret" type="password" autocomplete="new-password" maxlength="512"
          placeholder=${robot?.hasSecret ? kept : '未启用签名时留空'}>
      </label>
      ${robot?.hasSecret && signs ? tickBox('clearSecret', '清除已保存的签名密钥', false) : nothing}
      <fieldset class="field">
        <legend>推送事件</legend>
        <div class="field-pair">
          ${Object.entries(pushEvents).map(([key, text]) =>
            tickBox('events', text, robot?.events.includes(key) ?? true, key),
          )}
        </div>
      </fieldset>
      ${tickBox('enabled', '启用推送', robot?.enabled === true)}
      <p class="field-note">机器人关键词安全设置可使用 Vantle Agent。Webhook 与密钥仅保存在当前服务器。</p>
      ${errorLine(error, 'robot-error')}
      ${buttons()}
    </form>`
  }
}

/** What a save without a change sends. Of a new one all is the person's own. */
function writeOf(robot?: OfficePushDestination): Partial<RobotWrite> {
  if (!robot) return {}
  const { platform, project, name, enabled } = robot
  return {
    platform,
    project,
    name,
    events: Object.keys(pushEvents).filter(key => robot.events.includes(key)),
    enabled,
  }
}

function robotWrite(fields: FormData, chosen: Pick<RobotWrite, 'platform' | 'project'>): RobotWrite {
  const text = (name: string) => String(fields.get(name)).trim()
  // The field may still hold what was typed before the platform was changed.
  const secret = chosen.platform === 'wecom' ? '' : text('secret')
  return {
    ...chosen,
    name: text('name'),
    events: fields.getAll('events').map(String),
    enabled: fields.has('enabled'),
    webhook: text('webhook') || undefined,
    secret: fields.has('clearSecret') ? '' : secret || undefined,
  }
}

function tickBox(name: string, text: string, ticked: boolean, value = 'on') {
  return html`<label class="robot-tick">
    <input class="tick" type="checkbox" name=${name} value=${value} ?checked=${ticked}>${text}
  </label>`
}

/** The form opens at the foot of a long page. */
function bringIntoView(form?: Element): void {
  if (form) requestAnimationFrame(() => form.scrollIntoView({ block: 'nearest' }))
}
