/*
 * Answers the page's direct calls on the spot, from the link's getters, fixed values or the
 * phone's memory, so the read marks and the clipboard outlive a reload.
 */
import type { AppInfo } from '../../src/shell/bridge'
import type { PhoneFamily } from './family'

/** Clipboard, keyboard, read marks and the like. */
export const device: PhoneFamily = ({ link, memory }) => {
  const { navigator } = link.page
  const nothingToSee = () => {}
  return {
    direct: {
      appInfo() {
        const { version, versionCode, connectorVersion } = link.getters.appInfo as AppInfo
        return JSON.stringify({ version, versionCode, connectorVersion })
      },
      bottomInset: () => 0,
      targetSession: () => '',

      conversationReads: () => JSON.stringify(memory.get('reads', {})),
      conversationRead(profile, sid, seq) {
        // JSON keeps the two parts apart: profile 'a' with sid 'b' gives
        // conversation-read:["a","b"].
        const key = `conversation-read:${JSON.stringify([profile, sid])}`
        // The other marks are copied over, and seq replaces an earlier mark even if it is lower.
        memory.set('reads', { ...memory.get('reads', {}), [key]: Number(seq) })
      },

      copy(text) {
        memory.set('clipboard', text)
        navigator.clipboard?.writeText(text).catch(nothingToSee) // the phone's own clipboard has it
      },
      clipboardText: () => memory.get('clipboard', ''),

      hideKeyboard: nothingToSee,
      showKeyboard: nothingToSee,
      navigationHaptic: nothingToSee,
      refreshHaptic: nothingToSee,
    },
  }
}
