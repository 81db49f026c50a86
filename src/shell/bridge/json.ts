/** The JSON text of a `T`. Any text may stand for it: the mark only tells who reads it what to expect. */
export type Json<T> = string & { readonly of?: T }

/** What a JSON text holds. */
export type Parsed<Text> = Text extends { readonly of?: infer T } ? T : unknown

/** A body without fields: "{}". */
export type Empty = Record<string, never>
