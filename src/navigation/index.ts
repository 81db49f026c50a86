import './navigation.css'

/** Projects and sessions, and the way to a server. */
export function initNavigation(): void {}
