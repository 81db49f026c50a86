/*
 * Turns what the composer holds into the body that goes to the host, and tells whether two bodies
 * say the same. Empty optional fields are left out, and the comparison treats a left-out list like
 * an empty one.
 */
import { hooks } from '../../shell/hooks'
import { isClaude } from '../../shell/store'
import type { ComposerDraft, MessageBody } from '../../shell/types'

export const maxMessageImages = 10

export function messageBody({ text, attachments, goalInput }: ComposerDraft): MessageBody {
  // An attachment without a kind counts as an image.
  const of = (kind: string) => attachments.filter(item => (item.kind ?? 'image') === kind)
  const files = of('file').map(item => item.name)
  const skills = of('skill').map(({ name, path = '' }) => ({ name, path }))
  const links = of('link').map(item => item.name)
  return {
    text: text.trim(),
    images: of('image').map(item => item.name),
    ...(!isClaude() && { web_search_mode: searchMode() }),
    ...(files.length > 0 && { files }),
    ...(skills.length > 0 && { skills }),
    ...(links.length > 0 && { links }),
    ...(goalInput && { goal: true }),
  }
}

function searchMode() {
  const share = globalThis.VantleShare
  // For a guest without the right to search, the hook isn't even asked.
  return share && !share.capabilities.web_search ? 'auto' : (hooks.webSearchMode?.() ?? 'auto')
}

/** The same words and attachments, whatever the order of the fields and the search mode. */
export function sameMessage(one: MessageBody, other: MessageBody): boolean {
  // Skills become pairs of name and path, because JSON.stringify would otherwise keep each
  // object's own order of fields.
  const parts = ({ text, images = [], files = [], skills = [], links = [], goal }: MessageBody) =>
    JSON.stringify([text, images, files, skills.map(({ name, path }) => [name, path]), links, Boolean(goal)])
  return parts(one) === parts(other)
}
