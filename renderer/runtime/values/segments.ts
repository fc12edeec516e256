import type {
  DiffCommentSegment,
  MessageContentPart,
  PromptSegment,
} from '../../contracts/records/threads/promptSegment.ts'
import type { SlashCommand } from '../../contracts/records/threads/thread.ts'
import { isImageFile, mimeTypeForPath, pathBaseName } from './fileTypes.ts'
import { localFileUrl } from './fileUrls.ts'

export type SkillSegment = Extract<PromptSegment, { kind: 'skill' }>
export type ThreadSegment = Extract<PromptSegment, { kind: 'thread' }>
export type SkillInvocationStyle = 'dollar' | 'skill' | 'prompt' | 'slash'

export function threadMentionLabel(segment: { threadId: string; title?: string }): string {
  return segment.title || segment.threadId
}

export function reviewCommentLocation(comment: DiffCommentSegment, baseNameOnly = false): string {
  const path = baseNameOnly ? pathBaseName(comment.path) : comment.path
  return `${path}:${comment.side === 'old' ? '-' : '+'}${comment.lineNumber}`
}

/** Returns a review comment as text for a prompt. It isn't translated, since agents read it. */
export function reviewCommentText(comment: DiffCommentSegment): string {
  const state = comment.staged ? 'staged' : 'unstaged'
  const quote = comment.lineText ? `> ${comment.lineText}\n\n` : ''
  return `Review comment on ${reviewCommentLocation(comment)} (${state}):\n${quote}${comment.body.trim()}`
}

export function segmentPromptText(segment: PromptSegment): string {
  switch (segment.kind) {
    case 'text':
      return segment.content
    case 'file':
    case 'attachment':
      return `@${segment.path}`
    case 'skill':
      return segment.invocation
    case 'mcp':
      return `@${segment.name}`
    case 'thread':
      return `@${threadMentionLabel(segment)}`
    case 'diff_comment':
      return reviewCommentText(segment)
  }
}

/** Returns the text that makes an agent use a skill, which differs between agents. */
export function skillInvocationText(style: SkillInvocationStyle, name: string): string {
  switch (style) {
    case 'dollar':
      return `$${name}`
    case 'skill':
      return `/skill:${name}`
    case 'prompt':
      return `Use the ${name} skill.`
    case 'slash':
      return `/${name}`
  }
}

/** Returns the segment for a slash command that represents a skill, or undefined for other commands. */
export function skillSegmentFromFields(fields: Partial<SlashCommand>): SkillSegment | undefined {
  const { skillName, skillInvocation, skillProvider, skillScope, skillPath, pluginId, pluginName } = fields
  if (!skillName || !skillInvocation || !skillProvider || !skillScope) return undefined
  return {
    kind: 'skill',
    name: skillName,
    ...(skillPath && { path: skillPath }),
    invocation: skillInvocation,
    provider: skillProvider,
    scope: skillScope,
    ...(pluginId && { pluginId }),
    ...(pluginName && { pluginName }),
  }
}

/**
 * Texts longer than this are assumed to contain words. Searching them on every keystroke would be too slow,
 * because the search first copies the text.
 */
const SURELY_WORDS = 10_000

/** Whether there is any text besides attachments. */
export function hasWords(segments: readonly PromptSegment[]): boolean {
  const texts = segments.filter(({ kind }) => kind !== 'attachment').map(segmentPromptText)
  return texts.some((text) => text.length > SURELY_WORDS || /\S/.test(text))
}

export function hasPromptContent(text: string, segments: readonly PromptSegment[] = []): boolean {
  return text.trim() !== '' || segments.some((segment) => segment.kind === 'attachment')
}

/** Converts a sent prompt to the content of its message in the timeline. */
export function segmentsToMessageContent(
  text: string,
  segments: readonly PromptSegment[] = [],
): MessageContentPart[] {
  const parts = segments.flatMap(contentPart)
  if (parts.length > 0) return parts
  return text.trim() === '' ? [] : [{ kind: 'text', text }]
}

function contentPart(segment: PromptSegment): MessageContentPart[] {
  switch (segment.kind) {
    case 'text':
      return segment.content === '' ? [] : [{ kind: 'text', text: segment.content }]
    case 'skill': {
      const { name, invocation, pluginId, pluginName } = segment
      return [
        { kind: 'skill', name, invocation, ...(pluginId && { pluginId }), ...(pluginName && { pluginName }) },
      ]
    }
    case 'diff_comment':
      return [{ ...segment }]
    case 'mcp':
      return [{ kind: 'mcp', name: segment.name }]
    case 'thread':
      return [{ kind: 'thread', threadId: segment.threadId, title: segment.title ?? '' }]
    case 'file':
      return [{ kind: 'file', path: segment.path, name: pathBaseName(segment.path), source: 'mention' }]
    case 'attachment': {
      const { path, mimeType } = segment
      const named = { path, name: pathBaseName(path), source: 'attachment' as const }
      if (!isImageFile(path, mimeType)) return [{ kind: 'file', ...named, ...(mimeType && { mimeType }) }]
      return [
        {
          kind: 'image',
          mimeType: mimeType || mimeTypeForPath(path) || 'image/*',
          dataUrl: localFileUrl(path),
          ...named,
        },
      ]
    }
  }
}

const isQuoted = (segment: PromptSegment | undefined) =>
  segment?.kind === 'diff_comment' || (segment?.kind === 'text' && segment.selection === true)

/** Trims the whitespace around quotes and review comments, which editors show as separate blocks. */
export function trimAroundQuotes(segments: readonly PromptSegment[]): PromptSegment[] {
  return segments.flatMap((segment, index) => {
    if (segment.kind !== 'text' || segment.selection) return [segment]
    let { content } = segment
    // Remove the blank lines after a quote, but keep the indentation of the line that follows them.
    if (isQuoted(segments[index - 1])) content = content.replace(/^(?:\s*\n|\s+)/, '')
    if (isQuoted(segments[index + 1])) content = content.trimEnd()
    return content ? [{ ...segment, content }] : []
  })
}

/**
 * Puts quotes and review comments on lines of their own. Otherwise, an agent would read other text on the
 * same line as part of the quote.
 */
export function setQuotesApart(segments: readonly PromptSegment[]): PromptSegment[] {
  const trimmed = trimAroundQuotes(segments)
  const first = trimmed.findIndex(({ kind }) => kind !== 'attachment')
  return trimmed.flatMap((segment, index) => {
    const before = trimmed[index - 1]
    if (index <= first || !(isQuoted(segment) || isQuoted(before))) return [segment]
    // Agents expect a slash command's arguments on the same line, so put only a space before them.
    const isArgument = index === first + 1 && isCommandName(before!)
    return [{ kind: 'text', content: isArgument ? ' ' : '\n\n' }, segment]
  })
}

const isCommandName = (segment: PromptSegment) =>
  segment.kind === 'skill' || (segment.kind === 'text' && /^\/\S+$/.test(segment.content))

/** Returns the prompt as the agent reads it. Attachments are sent separately. */
export function segmentsToPromptText(segments: readonly PromptSegment[]): string {
  return segments
    .map((segment) => (segment.kind === 'attachment' ? '' : segmentPromptText(segment)))
    .join('')
    .trim()
}
