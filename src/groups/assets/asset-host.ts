/*
 * Reads and writes a group's shared assets over the host's HTTP interface. The replies are brought
 * into one shape here, so the pages that list or open assets can rely on a string name, a fixed
 * order and filled document fields.
 */
import { listOf } from '../../shell/border'
import { route } from '../../shell/route'
import { unlessDead } from '../../shell/sync/dead-request'
import { isNamed } from '../../shell/sync/replies'
import { api } from '../../shell/transport'
import type { DocumentPayload } from '../../shell/types'
import type { GroupAsset } from '../types'

// The files and documents that a group shares, as the host keeps them.

export const assetsPerPage = 100

/** Newest first. */
export async function readAssets(gid: string, offset: number): Promise<GroupAsset[]> {
  const rows = await api<GroupAsset[]>(route`/agent-groups/${gid}/assets?offset=${offset || undefined}`)
  // A row without a usable creation time counts as 0 and sinks to the end. The name is made a
  // string because the list later tests it as a file name.
  return listOf(rows)
    .filter(isNamed)
    .map(row => ({ ...row, name: String(row.name ?? '') }))
    .sort((one, other) => (Number(other.created) || 0) - (Number(one.created) || 0))
}

export async function readAsset(gid: string, id: string): Promise<DocumentPayload> {
  const { title, text, ...data } = await api<DocumentPayload & { title?: string; text?: string }>(
    route`/agent-groups/${gid}/assets/${id}`,
  )
  // An empty name falls through to the title, but an empty content stands, since only null or
  // undefined gives way to text.
  return { ...data, name: data.name || title || '', content: data.content ?? text ?? '', editable: false }
}

interface Submission {
  id: string
  title: string
  summary?: string
  text?: string
  upload_name: string
}

/** Safe to repeat: the host knows an asset by its id. */
export function submitAsset(gid: string, submission: Submission): Promise<unknown> {
  return unlessDead(api(route`/agent-groups/${gid}/assets`, submission))
}
