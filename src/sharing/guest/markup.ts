/** The guest's page is the app's own markup, one folder deeper and with the share client as its entry. */
export function guestMarkup(appMarkup: string): string {
  return appMarkup
    .replace('/src/main.ts', '/src/sharing/guest/main.ts')
    .replaceAll('"./assets/', '"../assets/')
    .replace('<body ', '<body class="shared-session" ')
}
