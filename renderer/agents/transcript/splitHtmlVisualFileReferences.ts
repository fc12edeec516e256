/*
 * Splits a text into Markdown and HTML file segments, in the order in which they occur. Markers
 * are matched and their JSON is read first, then `keepRangesInMarkdownText` drops those outside
 * prose. A marker rejected at either step remains in the surrounding Markdown as written.
 */
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { parseJson } from '../../contracts/helpers/parseJson.ts'
import { isEscapedAt, keepRangesInMarkdownText } from './keepRangesInMarkdownText.ts'
import { isLocalPathHref } from './localLinks.ts'

type HtmlFileSegment = { kind: 'html-file'; path: string; title: string }
export type HtmlVisualFileSegment = { kind: 'markdown'; text: string } | HtmlFileSegment

const MARKER = /\uE200visualize\uE202([^\uE200\uE201]*)\uE201/g
const MAX_TITLE_LENGTH = 200

/**
 * Splits a text at its references to HTML files. Codex writes pages to files, and adds a marker where each
 * should be shown.
 */
export function splitHtmlVisualFileReferences(text: string): HtmlVisualFileSegment[] {
  const markers = [...text.matchAll(MARKER)].flatMap(({ 0: marker, 1: payload = '', index: start }) => {
    const reference = isEscapedAt(text, start) ? undefined : parseHtmlVisualReference(payload)
    return reference ? [{ start, end: start + marker.length, reference }] : []
  })

  const segments: HtmlVisualFileSegment[] = []
  let position = 0
  for (const { start, end, reference } of keepRangesInMarkdownText(text, markers)) {
    if (start > position) segments.push({ kind: 'markdown', text: text.slice(position, start) })
    segments.push(reference)
    position = end
  }
  // An empty text still gives one empty segment, but a text that ends with a kept marker gets no
  // empty segment after it.
  if (position < text.length || position === 0)
    segments.push({ kind: 'markdown', text: text.slice(position) })
  return segments
}

function parseHtmlVisualReference(payload: string): HtmlFileSegment | undefined {
  // Escape line breaks inside strings. Models often leave them in, which isn't valid JSON.
  const json = payload.replace(/"(?:\\.|[^"\\])*"/gs, (literal) => literal.replace(/\r\n?|\n/g, '\\n'))
  const value = parseJson(json)
  if (!isRecord(value) || typeof value.path !== 'string') return undefined
  const path = value.path.trim()
  // Rejects web addresses even if they end in `.html`, and paths that contain control characters.
  if (!/\.html?$/i.test(path) || !isLocalPathHref(path)) return undefined
  // A missing title, or one that isn't a string, becomes empty instead of invalidating the
  // reference.
  const title = typeof value.title === 'string' ? value.title.trim().slice(0, MAX_TITLE_LENGTH) : ''
  return { kind: 'html-file', path, title }
}
