/** Where the query stands in the text. Lower-casing would move offsets: some letters get longer by it. */
export function textMatchOffsets(text: string, query: string, caseSensitive: boolean): number[] {
  if (!query) return []
  // A line may break where the query has a blank.
  const pattern = query.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replace(/\s/g, '\\s')
  return Array.from(text.matchAll(new RegExp(pattern, caseSensitive ? 'g' : 'gi')), ({ index }) => index)
}

/** Near enough to what markdown shows: the words of links, and no marks of emphasis and code. */
export function withoutMarkup(markdown: string): string {
  return markdown
    .replace(/^```.*$|`|^#+ /gm, '')
    .replace(/\[([^\]\n]*)\]\([^)\s]*\)/g, '$1')
    .replace(/\n[ \t]+/g, '\n')
    .replace(EMPHASIS, '$2')
    .replace(EMPHASIS, '$2')
}

/** Not in `__init__`, `src/**` and `2**8`. */
const EMPHASIS =
  /(?<![\p{L}\p{N}\\/*_~])(?!__[\p{L}\p{N}_]+__|_[\p{L}\p{N}]+_[\p{L}\p{N}])(\*{1,3}|_{1,3}|~~)(?=[^\s*_])([^\n]*?[^\s*_])\1(?![\p{L}\p{N}*_])/gu
