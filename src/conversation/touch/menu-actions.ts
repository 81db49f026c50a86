/** The buttons under a message, once more in a menu. For a selection those that concern the whole message. */
export function appendConversationActions(
  menu: HTMLElement,
  message: Element | null,
  dismiss: () => void,
  selection = false,
): void {
  for (const source of message?.querySelectorAll<HTMLButtonElement>('.message-actions button') ?? []) {
    const isRestore = source.matches('.restore-message-files, .rewind-conversation')
    if (selection && !isRestore && !source.matches('.edit-message')) continue
    if (getComputedStyle(source).display === 'none') continue // a guest's page hides some
    const button = document.createElement('button')
    const title = source.matches('.copy-message') ? '复制整条消息' : source.title
    Object.assign(button, { type: 'button', className: 'icon', title, ariaLabel: title })
    button.disabled = source.disabled
    button.append(source.querySelector('svg')!.cloneNode(true))
    button.onclick = () => {
      dismiss()
      source.click()
    }
    menu.append(button)
  }
}
