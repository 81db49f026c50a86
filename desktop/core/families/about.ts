/*
 * Lets a page quit the app, open its data and read its info, each handed straight to `app`.
 */
import type { Family, Ground } from '../family'

export function about({ app }: Ground): Family {
  return {
    calls: { quitDesktop: () => app.quit() },
    blocking: { openDesktopData: () => app.openData() },
    getters: { appInfo: () => app.info },
  }
}
