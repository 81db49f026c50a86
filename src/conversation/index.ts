import './conversation.css'
import { initDiagrams } from './diagrams'

/** The open conversation: reading, answering, writing. */
export function initConversation(): void {
  initDiagrams()
}
