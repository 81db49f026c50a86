// Where replies and events come in, they take the shape that everybody behind can trust.

/** Fields that hold a tool's own JSON, wherever they stand: it is shown as it came. */
const toolJson = ['arguments', 'requestedSchema', 'structuredContent']

/**
 * A host's `null` is a missing field, and no row of a list. The field keeps its name, so that it still clears
 * the old value where the reply is laid over a record. `own` names the fields that hold a person's own JSON,
 * which is shown and saved again with its nulls.
 */
export function withoutNulls<T>(reply: T, own: readonly string[] = []): T {
  const kept = new Set([...toolJson, ...own])
  const shape = (value: unknown): unknown => {
    if (typeof value !== 'object') return value
    if (value === null) return undefined
    if (Array.isArray(value)) return value.filter(row => row !== null).map(shape)
    const toolCall = 'type' in value && value.type === 'mcpToolCall'
    const record: Record<string, unknown> = { ...value }
    for (const name in record) {
      const isOwn = kept.has(name) || (toolCall && name === 'result')
      record[name] = isOwn ? (record[name] ?? undefined) : shape(record[name])
    }
    return record
  }
  return shape(reply) as T
}

/** A list that isn't one is empty. For the function that makes a host call, not for views. */
export function listOf<T>(rows: T[] | undefined): T[] {
  return Array.isArray(rows) ? rows : []
}
