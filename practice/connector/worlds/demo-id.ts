/** 32 hex digits, as a real connector's, so that it has a work view: the id of a session by its name. */
export const demoId = (name: string) =>
  name.replace(/./g, letter => letter.charCodeAt(0).toString(16)).padEnd(32, '0')
