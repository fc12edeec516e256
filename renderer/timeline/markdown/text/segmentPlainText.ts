import {
  LOCAL_FILE_LINK_BASE,
  LOCAL_FOLDER_LINK_BASE,
  parseLocalLinkUrl,
} from '../../../agents/transcript/localLinks.ts'
import { LINE_IN_WORDS, pathRefsIn, readPathCandidate, type ProjectPathRef } from '../../projectPathRef.ts'
import { splitAtAddresses } from './webAddresses.ts'

export type PlainTextSegment =
  | { kind: 'text'; text: string }
  | { kind: 'url'; text: string; href: string }
  /** `isLineBehind` means that the text after the path contains the line number. */
  | { kind: 'path'; text: string; reference: ProjectPathRef; isLineBehind?: boolean }

const LOCAL_BASES = [LOCAL_FILE_LINK_BASE, LOCAL_FOLDER_LINK_BASE].join('|').replaceAll('.', '\\.')
const LOCAL_LINK = new RegExp(
  String.raw`\[((?:\\.|[^\]\\\r\n]){0,512})\]\(((?:${LOCAL_BASES})[^\s)]*)\)`,
  'g',
)
const LINE_BEHIND = new RegExp(`^${LINE_IN_WORDS}`)

/**
 * Finds web addresses and possible paths in a text, without parsing it as Markdown. `folder` is the project's
 * folder, if the text is about one.
 */
export function segmentPlainText(text: string, folder?: string): PlainTextSegment[] {
  const paths = pathRefsIn(folder)
  return cut(text, LOCAL_LINK, ([, label, url]) => {
    const reference = parseLocalLinkUrl(url!)
    return reference && { kind: 'path', text: label!, reference }
  }).flatMap((segment) =>
    segment.kind === 'text'
      ? splitAtAddresses(segment.text).flatMap((piece) => readAddressPiece(piece, paths))
      : segment,
  )
}

function readAddressPiece({ text, url }: { text: string; url?: string }, paths: RegExp): PlainTextSegment[] {
  if (url) return [{ kind: 'url', text, href: url }]
  return cut(text, paths, ({ 0: match, index }) => {
    const written = match.replace(/[.,]+$/, '') // The full stop of the sentence.
    const reference = readPathCandidate(written)
    if (!reference || reference.line) return reference && { kind: 'path', text: written, reference }
    const line = Number(LINE_BEHIND.exec(text.slice(index + written.length))?.[1])
    return {
      kind: 'path',
      text: written,
      reference: { ...reference, ...(line > 0 && { line }) },
      ...(line > 0 && { isLineBehind: true }),
    }
  })
}

/**
 * Splits a text into segments. `read` turns a match of `pattern` into a segment, or returns undefined to
 * leave it as text. If the segment's text is only the beginning of the match, the rest stays text.
 */
function cut(
  text: string,
  pattern: RegExp,
  read: (match: RegExpExecArray) => PlainTextSegment | undefined,
): PlainTextSegment[] {
  const segments: PlainTextSegment[] = []
  let end = 0
  for (const match of text.matchAll(pattern)) {
    const segment = read(match)
    if (!segment) continue
    if (match.index > end) segments.push({ kind: 'text', text: text.slice(end, match.index) })
    segments.push(segment)
    end = match.index + (match[0].startsWith(segment.text) ? segment.text.length : match[0].length)
  }
  if (end < text.length || end === 0) segments.push({ kind: 'text', text: text.slice(end) })
  return segments
}
