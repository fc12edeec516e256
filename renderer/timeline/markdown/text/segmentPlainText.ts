import {
  LOCAL_FILE_LINK_BASE,
  LOCAL_FOLDER_LINK_BASE,
  parseLocalLinkUrl,
} from '../../../agents/transcript/localLinks.ts'
import {
  matchProjectPathRef,
  PROJECT_PATH_REF_PATTERN,
  type ProjectPathRef,
} from '../../../files/projectPathRef.ts'

export type PlainTextSegment =
  | { kind: 'text'; value: string }
  | { kind: 'url'; href: string }
  | ProjectPathRef

const LOCAL_BASES = [LOCAL_FILE_LINK_BASE, LOCAL_FOLDER_LINK_BASE].join('|').replaceAll('.', '\\.')
const LOCAL_LINK = String.raw`\[(?:\\.|[^\]\\\r\n]){0,512}\]\((?<local>(?:${LOCAL_BASES})[^\s)]*)\)`
const WEB_ADDRESS = String.raw`(?<url>https?://[^\s<>"']*[^\s<>"'),.;:!?])`
const REFERENCE = new RegExp(`${LOCAL_LINK}|${WEB_ADDRESS}|${PROJECT_PATH_REF_PATTERN}`, 'g')

/** Finds addresses and paths in a text without reading it as Markdown. */
export function segmentPlainText(text: string, rootNames?: ReadonlySet<string>): PlainTextSegment[] {
  const segments: PlainTextSegment[] = []
  let end = 0
  for (const match of text.matchAll(REFERENCE)) {
    const { local, url } = match.groups!
    const segment: PlainTextSegment | undefined = url
      ? (parseLocalLinkUrl(url) ?? { kind: 'url', href: url })
      : local
        ? parseLocalLinkUrl(local)
        : matchProjectPathRef(match[0], rootNames)
    if (!segment) continue
    if (match.index > end) segments.push({ kind: 'text', value: text.slice(end, match.index) })
    segments.push(segment)
    end = match.index + match[0].length
  }
  if (end < text.length || end === 0) segments.push({ kind: 'text', value: text.slice(end) })
  return segments
}
