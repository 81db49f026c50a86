/*
 * Shows the form that adds or changes a port forwarding rule. The form holds ports as text and a
 * switch for equal ports, which a rule does not have: `typedOf` leads from a rule to the form, and
 * `sentOf` leads back when it is saved. Between them `editedForm` keeps what was typed, and
 * `repeatableSave` is given both the save and a way to find a rule that already matches it.
 */
import { html } from 'lit-html'
import type { PortForwardForm, PortForwardRule } from '../../shell/bridge'
import { switchField, textField } from '../../shell/frame/fields'
import { commandButton } from '../../shell/frame/parts'
import { editedForm } from '../../shell/sync/edited-form'
import { repeatableSave } from '../../shell/sync/repeatable'
import { openForm, portRange } from '../form-page'
import { forwardAction } from './forward-calls'

const samePortNote =
  '本机与远端使用相同端口，可解决部分服务的跳转或 WebSocket 写死端口导致的访问异常；不改变主机名和 HTTPS。端口被占用时需先释放，1024 以下端口可能受系统限制。'

/** The form as it is typed. */
type Typed = Omit<PortForwardForm, 'remotePort' | 'localPort'> &
  Record<'remotePort' | 'localPort', string> & { useRemotePort: boolean }

/**
 * The fields that together say where a rule leads, handed to `editedForm` as one group.
 */
const target: (keyof Typed)[] = ['remoteHost', 'remotePort', 'localPort', 'useRemotePort', 'https']

/** Changes a rule, or adds one. */
export function showForwardEditor(
  profileId: string,
  rule: PortForwardRule | undefined,
  back: () => void,
): void {
  const edited = editedForm(typedOf(rule), readRule, [target])

  // Reads the rule from the app again, as the one passed in may be outdated. A new rule has
  // nothing to read and gets the blank form; a rule deleted meanwhile is an error.
  async function readRule(): Promise<Typed> {
    if (!rule) return typedOf()
    const { rules } = await forwardAction(profileId, 'list', {})
    const now = rules.find(({ id }) => id === rule.id)
    if (!now) throw new Error('转发规则不存在，请刷新列表')
    return typedOf(now)
  }

  const save = repeatableSave(
    (form: PortForwardForm, id: string) => forwardAction(profileId, 'save', { id, ...form }),
    async () => {
      // When editing, only the rule itself can match; when adding, any listed rule may.
      const reply = await forwardAction(profileId, 'list', {})
      return reply.rules
        .filter(({ id }) => !rule || id === rule.id)
        .map(held => ({
          // Every sent field must be strictly equal. This works because `sentOf` has already
          // trimmed the texts and made numbers of the ports: a typed "8080" would never equal a
          // held 8080.
          is: form =>
            (Object.keys(form) as (keyof PortForwardForm)[]).every(name => held[name] === form[name]),
          base: held.id,
          reply,
        }))
    },
  )

  const { page, draw } = openForm({
    view: 'forward-editor',
    title: rule ? '编辑端口转发' : '添加端口转发',
    id: 'forward-form',
    errorId: 'forward-editor-error',
    back,
    fields,
    buttons: () => html`${commandButton({ text: '返回转发列表', click: back })}
      ${commandButton({ text: '保存转发', icon: 'check', primary: true })}`,
    // `page` comes out of this same call, so it can be read only once a submit happens later.
    submit: (event): unknown =>
      page.change(event, () => edited.save(form => save(sentOf(form), rule?.id ?? '')), back),
  })

  function fields(): unknown {
    const form = edited.values
    // Gives a field its id, its label and the binding to the form. The local port sets `value`
    // after spreading this, and so shows the remote port while the switch is on.
    const field = <Name extends keyof Typed>(name: Name, label: string) => ({
      id: `forward-${name}`,
      label,
      ...edited.bind(name, draw),
    })
    return html`
      ${textField({
        ...field('name', '名称'),
        required: true,
        maxLength: 80,
        placeholder: '开发服务',
        plain: true,
      })}
      ${textField({ ...field('remoteHost', '远端目标地址'), required: true, maxLength: 253 })}
      <div class="field-pair">
        ${textField({
          ...field('remotePort', '远端端口'),
          required: true,
          range: portRange,
          placeholder: '8080',
        })}
        ${textField({
          ...field('localPort', '本机端口'),
          value: localPort(form),
          range: portRange,
          placeholder: '自动分配',
          disabled: form.useRemotePort,
        })}
      </div>
      <div>
        ${switchField(field('useRemotePort', '使用远端端口号'))}
        <p class="field-note">${samePortNote}</p>
        ${switchField(field('background', '后台保持连接'))}
        ${switchField(field('https', '使用 HTTPS 打开'))}
      </div>`
  }

  draw()
}

/**
 * The switch is not stored but derived: 8080 on both sides turns it on, and the check for a local
 * port keeps it off when neither is set. A port of 0 becomes an empty field. Background is on
 * unless it is explicitly false, HTTPS off unless explicitly true.
 */
function typedOf(rule?: PortForwardRule): Typed {
  return {
    name: rule?.name ?? '',
    remoteHost: rule?.remoteHost || '127.0.0.1',
    remotePort: `${rule?.remotePort || ''}`,
    localPort: `${rule?.localPort || ''}`,
    useRemotePort: Boolean(rule?.localPort) && rule?.localPort === rule?.remotePort,
    background: rule?.background !== false,
    https: rule?.https === true,
  }
}

/** What was typed as the local port is kept behind the switch. */
const localPort = (form: Typed) => (form.useRemotePort ? form.remotePort : form.localPort)

/**
 * The switch is sent only through its effect: with remote "8080" and the switch on, both ports go
 * out as 8080. A blank local port becomes 0, which the card shows as automatic until a port is
 * bound.
 */
function sentOf(form: Typed): PortForwardForm {
  return {
    name: form.name.trim(),
    remoteHost: form.remoteHost.trim(),
    remotePort: Number(form.remotePort),
    localPort: Number(localPort(form)),
    background: form.background,
    https: form.https,
  }
}
