import { html } from 'lit-html'
import { resetMessageTimes } from '../conversation/messages/message-time'
import { readText, writePreference } from '../shell/host'
import { showArchived } from '../shell/sync/sessions'
import { heading, type Section, toggle } from './section'

export const sessionPreferences: Section = () => () =>
  html`${heading('messages-square', '会话', { repeats: true })}
    <div class="sheet settings">
      ${toggle({
        id: 'show-archived',
        text: '显示已归档会话',
        on: readText('showArchived') === 'true',
        change: showArchived,
      })}
      ${toggle({
        id: 'show-message-time',
        text: '默认显示消息时间',
        on: readText('showMessageTime') === 'true',
        change: showMessageTimes,
      })}
    </div>`

function showMessageTimes(shown: boolean): void {
  writePreference('showMessageTime', String(shown))
  resetMessageTimes()
}
