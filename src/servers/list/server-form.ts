import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { ProfileForm, RemoteSystem, ServerProfile } from '../../shell/bridge'
import { choiceField, optionsOf, switchField, textField, typed } from '../../shell/frame/fields'
import { toast } from '../../shell/frame/notices'
import { commandButton } from '../../shell/frame/parts'
import { activeServerProfile } from '../../shell/host'
import { openServerPage } from '../../shell/server-page'
import { store } from '../../shell/store'
import { editedForm } from '../../shell/sync/edited-form'
import { repeatableSave } from '../../shell/sync/repeatable'
import { openForm, portRange } from '../form-page'
import { defaultAgentPort, loadProfiles, onProfilesChange, profileAction, serverProfile } from '../profiles'
import { holdsBackReload, reloadServerView } from '../switching'

/** The form as it is typed. */
type Typed = Omit<ProfileForm, 'port' | 'agentPort'> & { port: string; agentPort: string }

/** Where to log in, and with what: a password is for one host alone. */
const login: (keyof Typed)[] = [
  ...(['remoteSystem', 'wslDistribution', 'host', 'port', 'username'] as const),
  ...(['auth', 'password', 'privateKey', 'passphrase', 'clearCredentials'] as const),
]
const connector: (keyof Typed)[] = ['agentPort', 'apiUrl']

const systems = optionsOf({ linux: 'Linux', windows: 'Windows 原生', wsl: 'Windows · WSL2' })
const logins = optionsOf({ password: '密码', key: '私钥' })
const keptSecret = '已保存，留空保留'

const agentPortOf = (system?: RemoteSystem) => (system === 'wsl' ? 18_867 : defaultAgentPort)

/** Adds a server, or edits the one with this id. */
export function editServer(id = ''): void {
  if (!globalThis.Native?.profiles) {
    toast('多服务器管理需要 Android App')
    return
  }
  const profile = serverProfile(id)
  if (id && !profile) return
  const edited = editedForm(typedOf(profile), async () => {
    if (id) await loadProfiles()
    if (id && !serverProfile(id)) throw new Error('服务器不存在，请刷新服务器列表')
    return typedOf(serverProfile(id))
  }, [login, connector])
  const save = profileSaves(id)
  const { page, draw } = openForm({
    view: 'server-form',
    title: profile ? '编辑服务器' : '添加服务器',
    errorId: 'profile-error',
    ownChecks: true,
    asks: true,
    fields,
    buttons: () => commandButton({ id: 'profile-save', text: '保存服务器', icon: 'check', primary: true }),
    submit(event) {
      if (id === activeServerProfile && holdsBackReload('编辑服务器')) return undefined
      const send = () => edited.save(form => save(checked(form), id))
      return page.change(event, () => saveServer(id, send), showSaved)
    },
  })

  /** A port that the user has not touched follows the system. */
  function chooseSystem(value: string): void {
    const { agentPort, remoteSystem } = edited.values
    const system = value as RemoteSystem
    const follows = Number(agentPort) === agentPortOf(remoteSystem)
    edited.enter({ remoteSystem: system, ...(follows && { agentPort: `${agentPortOf(system)}` }) })
    draw()
  }

  const text = (name: Exclude<keyof Typed, 'clearCredentials' | 'auth' | 'remoteSystem'>, id: string) => ({
    id: `profile-${id}`,
    ...edited.bind(name, draw),
  })

  function fields() {
    const form = edited.values
    const system = { id: 'profile-system', value: form.remoteSystem, change: chooseSystem }
    return html`${choiceField({ label: '远程系统', options: systems, ...system })}
      ${
        form.remoteSystem === 'wsl'
          ? textField({ label: 'WSL 发行版', maxLength: 80, ...text('wslDistribution', 'wsl') })
          : nothing
      }
      ${textField({ label: 'Agent 本机端口', range: portRange, ...text('agentPort', 'agent-port') })}
      ${textField({ label: '名称', maxLength: 80, plain: true, ...text('name', 'name') })}
      ${textField({ label: 'SSH 主机', placeholder: 'IP / 域名', ...text('host', 'host') })}
      <div class="field-pair">
        ${textField({ label: '端口', range: portRange, ...text('port', 'port') })}
        ${textField({ label: '用户名', ...text('username', 'user') })}
      </div>
      ${choiceField({ id: 'profile-auth', label: '认证方式', options: logins, ...edited.bind('auth', draw) })}
      ${form.auth === 'key' ? keyFields() : passwordField()}
      ${textField({
        label: 'Agent 服务地址',
        type: 'url',
        placeholder: '可选 · https://example.com/vantle-api',
        ...text('apiUrl', 'api'),
      })}
      ${
        profile
          ? switchField({
              id: 'profile-clear',
              label: '清除已存凭据',
              ...edited.bind('clearCredentials', draw),
            })
          : nothing
      }`
  }

  function passwordField() {
    const placeholder = profile?.hasPassword ? keptSecret : 'SSH 密码'
    return textField({ label: '密码', type: 'password', placeholder, ...text('password', 'password') })
  }

  function keyFields() {
    const placeholder = profile?.hasPassphrase ? keptSecret : '可选'
    return html`<label class="field">私钥
        <textarea id="profile-key" class="mono" rows="5" .value=${live(edited.values.privateKey)}
          placeholder=${profile?.hasKey ? keptSecret : '-----BEGIN OPENSSH PRIVATE KEY-----'}
          autocomplete="off" autocapitalize="off" autocorrect="off" spellcheck="false"
          @input=${(event: Event) => edited.enter({ privateKey: typed(event) })}></textarea>
      </label>
      ${textField({ label: '私钥口令', type: 'password', placeholder, ...text('passphrase', 'passphrase') })}`
  }

  draw()
  onProfilesChange(() => {
    edited.hear(typedOf(serverProfile(id)))
    draw()
  }, page.signal)
}

function typedOf(profile: Partial<ServerProfile> = {}): Typed {
  const { id = '', name = '', host = '', port = 22, username = 'root', auth = 'password' } = profile
  const { remoteSystem = 'linux', agentPort = agentPortOf(remoteSystem), apiUrl = '' } = profile
  return {
    ...{ id, name, host, port: `${port}`, username, auth, remoteSystem, agentPort: `${agentPort}`, apiUrl },
    wslDistribution: profile.wslDistribution || 'Ubuntu',
    ...{ password: '', privateKey: '', passphrase: '', clearCredentials: false },
  }
}

function checked(form: Typed): ProfileForm {
  const value = {
    ...form,
    name: form.name.trim(),
    host: form.host.trim(),
    username: form.username.trim(),
    port: Number(form.port),
    agentPort: Number(form.agentPort),
    wslDistribution: form.wslDistribution.trim() || 'Ubuntu',
    apiUrl: form.apiUrl.trim(),
  }
  const isPort = (port: number) => Number.isInteger(port) && port >= portRange.min && port <= portRange.max
  if (value.name && value.host && value.username && isPort(value.port) && isPort(value.agentPort))
    return value
  throw new Error('请填写名称、主机、用户名和有效端口')
}

type Save = (form: ProfileForm, id: string) => Promise<void>

/** For one opening of the form: a new server whose reply was lost is there, and gets what is saved next. */
function profileSaves(id: string): Save {
  const post: Save = (form, id) => profileAction('save', { ...form, id })
  if (id) return post
  const listed = new Set(store.serverProfiles.map(profile => profile.id))
  return repeatableSave(post, async () => {
    const added = (await loadProfiles()).filter(profile => !listed.has(profile.id))
    return added.map(profile => ({
      is: form => form.name === profile.name,
      base: profile.id,
      reply: undefined,
    }))
  })
}

/** A page can't go on with another way to its connector, nor without the server that is now the first. */
async function saveServer(id: string, save: () => Promise<void>): Promise<void> {
  const [before, hadServer] = [wayToConnector(), serverProfile(activeServerProfile)]
  await save()
  const moved = id === activeServerProfile && wayToConnector() !== before
  if (moved || !hadServer) await reloadServerView()
}

function wayToConnector(): string {
  const profile = serverProfile(activeServerProfile)
  const { apiUrl, remoteSystem, wslDistribution } = typedOf(profile)
  const agentPort = profile?.agentPort ?? defaultAgentPort
  return JSON.stringify([apiUrl, remoteSystem, agentPort, wslDistribution, profile?.paired])
}

function showSaved(): void {
  openServerPage()
  toast('服务器已保存')
}
