/*
 * Finds citation markers in a Markdown text and replaces those in prose with links to local files.
 * Markers are first read into ranges in ascending order, then filtered by
 * `keepRangesInMarkdownText`, and the remaining links are spliced in. A marker that is escaped,
 * malformed or lacks an absolute path stays as written.
 */
import { isAbsolutePath, pathBasename } from '../../frame/util/paths.ts'
import { isEscapedAt, keepRangesInMarkdownText, type TextRange } from './keepRangesInMarkdownText.ts'
import { buildLocalLinkUrl, hasControlCharacter } from './localLinks.ts'

const MARKER = ':codex-file-citation{'
/**
 * Sticky, so each match must begin exactly where the last one ended. The name group is unset if
 * the closing brace matched.
 */
const ATTRIBUTE_OR_END = /\s*(?:\}|([A-Za-z_][\w-]*)[ \t]*=[ \t]*(["'])((?:\\.|(?!\2)[^\\\r\n])*)\2)/y

type Citation = TextRange & { link: string }

/** Converts Codex's syntax for file citations to links. */
export function formatCodexFileCitations(markdown: string): string {
  const citations: Citation[] = []
  for (let start = markdown.indexOf(MARKER); start >= 0;) {
    const citation = isEscapedAt(markdown, start) ? undefined : readCitation(markdown, start)
    if (citation) citations.push(citation)
    start = markdown.indexOf(MARKER, citation?.end ?? start + MARKER.length)
  }

  let result = ''
  let position = 0
  for (const { start, end, link } of keepRangesInMarkdownText(markdown, citations)) {
    result += markdown.slice(position, start) + link
    position = end
  }
  return result + markdown.slice(position)
}

function readCitation(markdown: string, start: number): Citation | undefined {
  const attributes = new Map<string, string>()
  ATTRIBUTE_OR_END.lastIndex = start + MARKER.length
  for (let match; (match = ATTRIBUTE_OR_END.exec(markdown));) {
    const [, name, quote, value = ''] = match
    if (name === undefined) {
      const link = fileLink(attributes.get('path') ?? '')
      return link ? { start, end: ATTRIBUTE_OR_END.lastIndex, link } : undefined
    }
    if (attributes.has(name)) break
    // Only a backslash before the delimiting quote is dropped. Others stay, so `C:\dir` keeps its
    // separator.
    attributes.set(
      name,
      value.replace(/\\(.)/g, (escape, mark: string) => (mark === quote ? mark : escape)),
    )
  }
  return undefined
}

function fileLink(path: string): string | undefined {
  // With the `u` flag, this finds only unpaired surrogates, on which `buildLocalLinkUrl` would
  // throw.
  if (!isAbsolutePath(path) || hasControlCharacter(path) || /\p{Surrogate}/u.test(path)) return undefined
  const label = pathBasename(path).replace(/[\\`*_[\]<>|!]/g, '\\$&')
  return `[${label}](${buildLocalLinkUrl({ kind: 'file', path })})`
}
