import { html } from 'lit-html'
import { resetMessageTimes } from '../conversation/messages/message-time'
import { switchField } from '../shell/frame/fields'
import { readText, writePreference } from '../shell/host'
import { showArchived } from '../shell/sync/sessions'
import { heading, type Section } from './section'

export const sessionPreferences: Section = () => () =>
  html`${heading('messages-square', '会话', { repeats: true })}
    <div class="sheet settings">
      ${switchField({
        id: 'show-archived',
        label: '显示已归档会话',
        value: readText('showArchived') === 'true',
        change: showArchived,
      })}
      ${switchField({
        id: 'show-message-time',
        label: '默认显示消息时间',
        value: readText('showMessageTime') === 'true',
        change: showMessageTimes,
      })}
    </div>`

function showMessageTimes(shown: boolean): void {
  writePreference('showMessageTime', String(shown))
  resetMessageTimes()
}
