type Value = string | number | boolean

/**
 * A path of the connector, with everything that is put in encoded: route`/sessions/${sid}/tasks?after=${cursor}`.
 * A query value that is absent is left out with its name; an empty text is sent.
 */
export function route(texts: TemplateStringsArray, ...values: (Value | undefined)[]): string {
  const absent = '\0'
  const encoded = values.map(value => (value === undefined ? absent : encodeURIComponent(value)))
  const [path = '', query = ''] = String.raw({ raw: texts }, ...encoded).split('?')
  if (path.includes(absent)) throw new TypeError(`An id is missing in ${path}`)
  const pairs = query.split('&').filter(pair => pair && !pair.includes(absent))
  return pairs.length ? `${path}?${pairs.join('&')}` : path
}
