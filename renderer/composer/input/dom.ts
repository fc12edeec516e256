import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { pathBaseName } from '../../runtime/values/fileTypes.ts'
import { skillSegmentFromFields } from '../../runtime/values/segments.ts'
import {
  createDiffCommentChip,
  createFileMentionChip,
  createMcpChip,
  createSelectionChip,
  createSlashChip,
  createThreadMentionChip,
  skillChipData,
} from './chips.ts'
import { isSheet } from './sheets.ts'

/*
 * Converts between the editor's markup and prompt segments. The markup is flat: text with line feeds, and
 * chips. Only long texts are divided into blocks, see `sheets.ts`. An additional BR at the end makes an empty
 * last line visible, and isn't part of the content. All other blocks and BRs come from the browser's own
 * edits.
 */

/** The preview of a running dictation. It isn't content, because the final transcript replaces it. */
export const VOICE_PREVIEW_SELECTOR = '[data-voice-transcript-preview]'

export function parseComposerDom(root: Node): PromptSegment[] {
  const segments: PromptSegment[] = []
  let text = ''
  const flush = () => {
    if (text !== '') segments.push({ kind: 'text', content: text })
    text = ''
  }
  const visit = (node: Node) => {
    if (node instanceof Text) text += node.data
    if (!(node instanceof HTMLElement) || isLineHolder(node) || isVoicePreview(node)) return
    if (isBlock(node) && (text !== '' || segments.length > 0)) text += '\n'
    const segment = chipSegment(node.dataset)
    if (segment) {
      flush()
      segments.push(segment)
    } else if (node.dataset.slashCommand)
      // Agents list some of their skills as commands with a "$".
      text += node.dataset.skillInvocation ?? `/${node.dataset.slashCommand}`
    else if (node instanceof HTMLBRElement) text += '\n'
    else node.childNodes.forEach(visit)
  }
  root.childNodes.forEach(visit)
  flush()
  return segments
}

/** Appends the segments to the container's content. */
export function restoreComposerDom(container: ParentNode, segments: readonly PromptSegment[]): void {
  for (const segment of segments) container.append(segmentMarkup(segment))
}

export const isLineHolder = (node: Node): boolean =>
  node instanceof HTMLBRElement && 'lineHolder' in node.dataset

export const isVoicePreview = (node: Node | null | undefined) =>
  node instanceof Element && node.matches(VOICE_PREVIEW_SELECTOR)

export const isBlock = (node: Node): boolean =>
  (node.nodeName === 'DIV' || node.nodeName === 'P') && !isSheet(node)

function chipSegment(data: DOMStringMap): PromptSegment | undefined {
  if (data.selectionText !== undefined) return { kind: 'text', content: data.selectionText, selection: true }
  if (data.mentionPath) return { kind: 'file', path: data.mentionPath }
  if (data.diffCommentPath) return diffCommentSegment(data.diffCommentPath, data)
  if (data.mcpId && data.mcpName) return { kind: 'mcp', id: data.mcpId, name: data.mcpName }
  if (data.threadMentionId)
    return { kind: 'thread', threadId: data.threadMentionId, title: data.threadMentionTitle ?? '' }
  const { slashCommand, skillScope } = data
  if (!slashCommand || (skillScope !== 'global' && skillScope !== 'project')) return undefined
  return skillSegmentFromFields(data)
}

function diffCommentSegment(path: string, data: DOMStringMap): PromptSegment | undefined {
  const {
    diffCommentLineNumber: line,
    diffCommentSide: side,
    diffCommentStaged: staged,
    diffCommentLineText: lineText,
    diffCommentBody: body,
  } = data
  if (!line || !body || (side !== 'old' && side !== 'new') || (staged !== 'true' && staged !== 'false'))
    return undefined
  const place = { path, lineNumber: Number(line), side, staged: staged === 'true' }
  return { kind: 'diff_comment', ...place, ...(lineText && { lineText }), body }
}

function segmentMarkup(segment: PromptSegment): Node | string {
  switch (segment.kind) {
    case 'text':
      return segment.selection ? createSelectionChip(segment.content) : segment.content
    case 'file':
      return createFileMentionChip(
        segment.path,
        mentionDisplayName(segment.path),
        /[/\\]$/.test(segment.path),
      )
    case 'skill':
      return createSlashChip({ id: segment.name, ...skillChipData(segment) })
    case 'diff_comment':
      return createDiffCommentChip(segment)
    case 'mcp':
      return createMcpChip(segment)
    case 'thread':
      return createThreadMentionChip(segment)
    case 'attachment':
      return ''
  }
}

export function mentionDisplayName(path: string): string {
  return pathBaseName(path.replace(/[/\\]+$/, '')) || path
}
