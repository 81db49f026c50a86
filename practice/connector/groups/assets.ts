/*
 * Lists, reads and takes in the shared assets of a group. `addAsset` serves the user's route and
 * also the tool calls of members' agents, so both pass the same checks on id and quota. An asset's
 * content is reached through its asynchronous `bytes`, which both reading routes await.
 */
import { base64 } from '../disk/bytes'
import { plain } from '../disk/project-files'
import { type Answers, Refusal, type World } from '../world'
import { groupOf, type HostGroup, type HostMember, isOutdated, nowOf, sessionOfMember } from './records'

const perPage = 100

export const assetAnswers: Answers = {
  'GET /agent-groups/:gid/assets': (world, { params, query }) => {
    // A missing offset becomes 0. The rows are reversed first, so offset 100 starts at the 101st
    // newest.
    const offset = Number(query.get('offset'))
    const rows = groupOf(world, params.gid)
      .assets.toReversed()
      .slice(offset, offset + perPage)
    // Content is loaded just for the rows on this page that have no size yet.
    return Promise.all(rows.map(async row => ({ ...row, size: row.size ?? (await row.bytes()).length })))
  },

  'GET /agent-groups/:gid/assets/:id': async (world, { params }) => {
    const asset = groupOf(world, params.gid).assets.find(({ id }) => id === params.id)
    if (!asset) throw new Refusal(404, '公共资产不存在')
    const { name, title } = asset
    const bytes = await asset.bytes()
    // A name without a dot is taken whole: lastIndexOf gives -1, so the slice starts at 0 and
    // 'README' gives 'readme'.
    const format = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
    // These formats travel as base64; the content of others goes through `plain`.
    const isDocument = ['pdf', 'docx', 'xlsx', 'pptx', 'stl'].includes(format)
    return {
      name,
      title,
      size: bytes.length,
      ...(isDocument ? { kind: 'document', format, base64: base64(bytes) } : plain(bytes, format)),
    }
  },

  'POST /agent-groups/:gid/assets': (world, { params, body }) => {
    addAsset(world, groupOf(world, params.gid), body)
    return { id: body.id }
  },
}

interface Submission {
  id: string
  title: string
  summary?: string
  text?: string
  upload_name?: string
}

/** From a member, or else from the user. An id is taken once. */
export function addAsset(world: World, group: HostGroup, submission: Submission, from?: HostMember): void {
  const { id, title, summary, text, upload_name } = submission
  // Comes before the upload and the quota are looked at, so a repeated submission succeeds quietly
  // even if its upload has gone or the group is now full.
  if (group.assets.some(asset => asset.id === id)) return
  const file = upload_name ? world.uploads.get(upload_name) : undefined
  if (upload_name && !file) throw new Refusal(404, '上传的文件已不存在，请重新上传')
  // An upload wins over `text`. With neither, the asset is empty.
  const bytes = file?.bytes ?? new TextEncoder().encode(text)
  // An outdated group has no quota check.
  if (!isOutdated(world, group)) checkQuota(group, bytes.length)
  // If the member's session has gone, the asset is still added, just without the agent and session
  // title.
  const session = from && sessionOfMember(world, from)?.state
  group.assets.push({
    id,
    title,
    summary,
    name: file?.name ?? `${title}.md`,
    size: bytes.length,
    created: nowOf(world),
    sender: from?.id ?? 'user',
    source_name: from?.name,
    source_agent: session?.agent,
    source_session: session?.title,
    source_kind: file ? 'file' : 'document',
    // Holds on to the bytes, so the asset doesn't depend on the upload staying in `world.uploads`.
    bytes: async () => bytes,
  })
}

function checkQuota({ assets, settings }: HostGroup, size: number): void {
  const { asset_count_limit, asset_file_mb, asset_total_mb } = settings
  // Starts from the new file's size, so the total already includes it, while the count below does
  // not: hence `>=` there and `>` for the sizes. With a limit of 10 MB, a file of exactly
  // 10,485,760 bytes passes. An asset of unknown size counts as 0.
  const total = assets.reduce((sum, asset) => sum + (asset.size ?? 0), size)
  if (assets.length >= asset_count_limit)
    throw new Refusal(413, `公共资产已达 ${asset_count_limit} 个的上限，可在群设置调整`)
  if (size > asset_file_mb * 2 ** 20)
    throw new Refusal(413, `文件超过 ${asset_file_mb} MB 的上限，可在群设置调整`)
  if (total > asset_total_mb * 2 ** 20)
    throw new Refusal(413, `公共资产总容量超过 ${asset_total_mb} MB，可在群设置调整`)
}
