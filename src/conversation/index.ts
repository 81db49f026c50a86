import './conversation.css'

/** The open conversation: reading, answering, writing. */
export function initConversation(): void {}
