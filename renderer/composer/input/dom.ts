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
  isChip,
  skillChipData,
} from './chips.ts'

/*
 * The editor's markup is flat: text with real line feeds, and chips. Browsers draw no line after a last line feed, so
 * a BR that is no content holds it open. Blocks and other BRs are what browsers add by themselves.
 */

export function parseComposerDom(root: Node): PromptSegment[] {
  const segments: PromptSegment[] = []
  let text = ''
  const flush = () => {
    if (text !== '') segments.push({ kind: 'text', content: text })
    text = ''
  }
  const visit = (node: Node) => {
    if (node instanceof Text) text += node.data
    if (!(node instanceof HTMLElement) || isLineHolder(node)) return
    if (isBlock(node) && (text !== '' || segments.length > 0)) text += '\n'
    const segment = chipSegment(node.dataset)
    if (segment) {
      flush()
      segments.push(segment)
    } else if (node.dataset.slashCommand) text += `/${node.dataset.slashCommand}`
    else if (node instanceof HTMLBRElement) text += '\n'
    else node.childNodes.forEach(visit)
  }
  root.childNodes.forEach(visit)
  flush()
  return segments
}

/** Appends to what the container holds. */
export function restoreComposerDom(container: ParentNode, segments: readonly PromptSegment[]): void {
  for (const segment of segments) container.append(segmentMarkup(segment))
}

/** Brings what the browser made of an edit back to the flat form, keeping the caret. */
export function normalizeComposerDom(root: HTMLElement): void {
  if ([...root.children].some(isBlock)) flattenBlocks(root)
  root.normalize()
  const lastBreak = root.lastChild instanceof HTMLBRElement ? root.lastChild : undefined
  for (const holder of root.querySelectorAll('br[data-line-holder]'))
    if (holder !== lastBreak) holder.remove()

  const last = lastBreak ? lastBreak.previousSibling : root.lastChild
  const needsHolder =
    last instanceof Text ? last.data.endsWith('\n') : isChip(last) || last instanceof HTMLBRElement
  if (needsHolder) (lastBreak ?? root.appendChild(document.createElement('br'))).dataset.lineHolder = ''
  else lastBreak?.remove()
}

export const isLineHolder = (node: Node): boolean =>
  node instanceof HTMLBRElement && 'lineHolder' in node.dataset

export const isBlock = (node: Node): boolean => node.nodeName === 'DIV' || node.nodeName === 'P'

function flattenBlocks(root: HTMLElement): void {
  const selection = getSelection()
  let [node, offset] = [selection?.focusNode, selection?.focusOffset ?? 0]
  const hadCaret = root.contains(node ?? null)
  for (const block of [...root.children].filter(isBlock)) {
    // The BR of an empty line only gives the block its height.
    if (block.lastChild instanceof HTMLBRElement) block.lastChild.remove()
    const lineFeed = new Text(block.previousSibling ? '\n' : '')
    if (node === block) [node, offset] = [lineFeed, lineFeed.length]
    block.replaceWith(lineFeed, ...block.childNodes)
  }
  if (hadCaret && node instanceof Text) selection?.collapse(node, offset)
}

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
    diffCommentBody: body,
  } = data
  if (!line || !body || (side !== 'old' && side !== 'new') || (staged !== 'true' && staged !== 'false'))
    return undefined
  return { kind: 'diff_comment', path, lineNumber: Number(line), side, staged: staged === 'true', body }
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
