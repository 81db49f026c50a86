/** The app takes no dropped files, and its fields only text: Safari and Firefox open all else in place of the app. */
export function initDrops(page: Window = window): void {
  const refuse = (event: DragEvent) => {
    const { target, dataTransfer } = event
    const inField = target instanceof Element && target.matches(':read-write')
    if (!dataTransfer || (inField && !dataTransfer.types.includes('Files'))) return
    event.preventDefault()
    dataTransfer.dropEffect = 'none'
  }
  for (const type of ['dragenter', 'dragover', 'drop'] as const) page.addEventListener(type, refuse)
}
