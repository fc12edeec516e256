/*
 * Creates the DOM elements for files, quotes, diff comments, MCP servers, threads and slash
 * commands in the prompt. Each exported builder turns its data into a record of attributes and a
 * list of display nodes, and hands both to `chip`, which makes the element uneditable. `isChip`
 * recognizes the result by the attributes in `CHIP_SELECTOR`, so a new kind of chip needs an entry
 * there as well.
 */
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import type { DiffCommentSegment } from '../../contracts/records/threads/promptSegment.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { fileOrFolderIconUrl, loadFileIconTheme } from '../../frame/fileIcons/fileIconUrl.ts'
import { t } from '../../frame/text/t.ts'
import {
  reviewCommentLocation,
  type SkillSegment,
  threadMentionLabel,
} from '../../runtime/values/segments.ts'

/*
 * Builds chips. A chip has all its data in attributes of its root element. Its content is only for display,
 * and is never read.
 */

export const CHIP_SELECTOR =
  '[data-mention-path], [data-slash-command], [data-diff-comment-path], [data-mcp-id], [data-thread-mention-id], [data-selection-text]'

export function isChip(node: Node | null | undefined): node is HTMLElement & { contentEditable: 'false' } {
  return node instanceof HTMLElement && node.matches(CHIP_SELECTOR)
}

export function createFileMentionChip(path: string, name: string, isFolder = false): HTMLElement {
  const icon = document.createElement('img')
  Object.assign(icon, { className: 'quorvane-mention-chip__icon', alt: '', draggable: false })
  const showIcon = () => void (icon.src = fileOrFolderIconUrl(name, isFolder))
  showIcon()
  // Update the icon later: drafts are restored before the icon theme has loaded.
  ignoreFailure(loadFileIconTheme().then(showIcon))
  const children = [
    icon,
    span('quorvane-mention-chip__name', name),
    removeControl(span('quorvane-mention-chip__delete')),
  ]
  // The full path is stored and also shown as the tooltip. The name is only a label, so two files
  // with the same name stay distinct.
  return chip('quorvane-mention-chip', { mentionPath: path }, children, path)
}

/**
 * The slot stays empty here and is only marked as the place for the preview. The quoted text
 * itself is in the `selectionText` attribute.
 */
export function createSelectionChip(text: string): HTMLElement {
  const slot = span('')
  slot.dataset.selectionPreview = 'true'
  const button = document.createElement('button')
  Object.assign(button, {
    type: 'button',
    className: 'quorvane-diff-comment-chip__delete',
    ariaLabel: t('Remove quote'),
  })
  return chip('quorvane-slash-chip quorvane-selection-chip', { selectionText: text }, [
    slot,
    removeControl(button),
  ])
}

export function createDiffCommentChip(comment: DiffCommentSegment): HTMLElement {
  // Attributes hold only strings, so the number and the boolean are converted. An empty `lineText`
  // adds no attribute at all, because spreading an empty string adds nothing.
  const data = {
    diffCommentPath: comment.path,
    diffCommentLineNumber: String(comment.lineNumber),
    diffCommentSide: comment.side,
    diffCommentStaged: String(comment.staged),
    ...(comment.lineText && { diffCommentLineText: comment.lineText }),
    diffCommentBody: comment.body,
  }
  const children = [
    ...labelled(glyph('comment'), reviewCommentLocation(comment, true)),
    removeControl(span('quorvane-diff-comment-chip__delete')),
  ]
  const title = `${reviewCommentLocation(comment)}\n${comment.body}`
  return chip('quorvane-slash-chip quorvane-diff-comment-chip', data, children, title)
}

export function createMcpChip({ id, name }: { id: string; name: string }): HTMLElement {
  return chip('quorvane-slash-chip', { mcpId: id, mcpName: name }, labelled(glyph('server'), name))
}

export function createThreadMentionChip(thread: { threadId: string; title?: string }): HTMLElement {
  const label = threadMentionLabel(thread)
  // A missing title is stored as an empty string, so a reader of the attribute can't tell the two
  // apart.
  const data = { threadMentionId: thread.threadId, threadMentionTitle: thread.title ?? '' }
  return chip(
    'quorvane-slash-chip quorvane-thread-mention-chip',
    data,
    labelled(glyph('thread'), label),
    label,
  )
}

export type SlashChipData = Pick<
  SlashCommandEntry,
  'id' | `skill${'Name' | 'Path' | 'Invocation' | 'Provider'}` | `plugin${'Id' | 'Name'}`
> & {
  skillScope?: string
}

/**
 * A plain string stands for a command that has nothing but an id.
 */
export function createSlashChip(command: SlashChipData | string): HTMLElement {
  const {
    id,
    skillName,
    skillPath,
    skillInvocation,
    skillProvider,
    skillScope,
    pluginId,
    pluginName,
  }: SlashChipData = typeof command === 'string' ? { id: command } : command
  // Provider, scope, path and plugin are stored only if the skill's name, invocation, provider and
  // scope are all there. Otherwise only the name and the invocation are stored, as far as they are
  // known, as for a skill from the agent's own list.
  const isComplete = skillName && skillInvocation && skillProvider && skillScope
  const skill = isComplete && { skillPath, skillProvider, skillScope, pluginId, pluginName }

  const hasPluginIcon = pluginId && pluginName
  // The first match wins: plugin, skill, `goal`, then a plain slash. The id `review` without a
  // skill or plugin shows "/" and "review".
  const icon = hasPluginIcon ? '' : skillName ? glyph('skill') : id === 'goal' ? glyph('goal') : '/'
  const children = labelled(icon, pluginName || skillName || id)
  if (hasPluginIcon) children[0].dataset.pluginIcon = pluginId

  const element = chip(
    'quorvane-slash-chip',
    { slashCommand: id, skillName, skillInvocation, ...skill },
    children,
  )
  element.ariaLabel = pluginName || (skillName ? t('Skill: {name}', { name: skillName }) : null)
  return element
}

export function skillChipData({
  name,
  path,
  invocation,
  provider,
  scope,
  pluginId,
  pluginName,
}: SkillSegment): Omit<SlashChipData, 'id'> {
  return {
    skillName: name,
    skillPath: path,
    skillInvocation: invocation,
    skillProvider: provider,
    skillScope: scope,
    pluginId,
    pluginName,
  }
}

function chip(
  className: string,
  data: Record<string, string | undefined>,
  children: Node[],
  title?: string,
): HTMLElement {
  const element = span(className, ...children)
  element.contentEditable = 'false'
  if (title) element.title = title
  // Undefined values are skipped, because `dataset` would store them as the text "undefined".
  // Empty strings are kept.
  for (const [key, value] of Object.entries(data)) if (value !== undefined) element.dataset[key] = value
  return element
}

function labelled(icon: Node | string, name: string): [HTMLElement, HTMLElement] {
  return [span('quorvane-slash-chip__slash', icon), span('quorvane-slash-chip__name', name)]
}

/**
 * Marks the control with an attribute instead of adding a listener: a cloned node keeps its
 * attributes but loses its listeners.
 */
function removeControl(element: HTMLElement): HTMLElement {
  element.dataset.chipRemove = 'true'
  element.append(glyph('cross'))
  return element
}

function span(className: string, ...children: (Node | string)[]): HTMLElement {
  const element = document.createElement('span')
  element.className = className
  element.append(...children)
  return element
}

/**
 * Icons as SVG paths in a 16 by 16 box. They can't be React components, because chips are created outside of
 * React and cloned as DOM nodes.
 */
const GLYPHS = {
  cross: 'M4.5 4.5l7 7m0-7l-7 7',
  comment: 'M2 3h12v8H6l-4 3z',
  thread: 'M2 3h12v8H6l-4 3zM5 6h6M5 8.25h4',
  server: 'M2.5 2.5h11v4.25h-11zM2.5 9.25h11v4.25h-11zM5 4.6h.01M5 11.4h.01',
  skill: 'M8 1.75l1.6 4.65L14.25 8 9.6 9.6 8 14.25 6.4 9.6 1.75 8 6.4 6.4z',
  goal: 'M8 2a6 6 0 100 12A6 6 0 008 2zM8 5.5a2.5 2.5 0 100 5 2.5 2.5 0 000-5z',
}

function glyph(name: keyof typeof GLYPHS): SVGElement {
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  svg.setAttribute('viewBox', '0 0 16 16')
  svg.ariaHidden = 'true'
  // `appendChild` returns the new path, so `d` is set on the path and not on the `svg`. Both need
  // the SVG namespace, or nothing would be drawn.
  svg.appendChild(document.createElementNS(svg.namespaceURI, 'path')).setAttribute('d', GLYPHS[name])
  return svg
}
