import type {
  DiffCommentSegment,
  MessageContentPart,
} from '../../../contracts/records/threads/promptSegment.ts'
import { reviewCommentText, threadMentionLabel } from '../../../runtime/values/segments.ts'

export type PromptChip =
  | { kind: 'command'; command: string }
  | { kind: 'skill'; name: string; pluginId?: string; pluginName?: string }
  | { kind: 'diff_comment'; block: DiffCommentSegment }
  | { kind: 'mcp'; name: string }
  | { kind: 'thread'; threadId: string; title: string }
  | { kind: 'file'; path: string }

export type PromptChipSegment =
  | { key: string; text: string; chip?: undefined }
  | { key: string; chip: PromptChip }

/** Matches a slash command at the start of a message, but not a path, which goes on with another slash. */
const LEADING_COMMAND = /^\/([A-Za-z][\w:.-]*)(?:\s|$)/
/** Matches the name of a skill, such as `$review`, but neither a price nor a shell variable in capitals. */
const SKILL_TOKEN = /(?<=^|\s)\$([a-z][\w:.-]*)/g

/** Returns what the agent was sent, as one text. */
export function userMessagePlainText(content: readonly MessageContentPart[]): string {
  return content.map(partText).join('')
}

export function hasPromptChips(segments: readonly PromptChipSegment[]): boolean {
  return segments.some(({ chip }) => chip)
}

/** Splits a message into runs of text and chips, as it was typed. */
export function buildUserMessageSegments(content: readonly MessageContentPart[]): PromptChipSegment[] {
  const first = content.find((part) => partText(part) !== '')
  const command = first?.kind === 'text' ? LEADING_COMMAND.exec(userMessagePlainText(content)) : null
  const segments: PromptChipSegment[] = command
    ? [{ key: 'command', chip: { kind: 'command', command: command[1]! } }]
    : []
  let skip = command?.[0].length ?? 0
  for (const [index, part] of content.entries()) {
    const text = partText(part)
    const isMention = part.kind === 'mcp' || part.kind === 'thread'
    if (!isMention && skip >= text.length) {
      skip -= text.length
      continue
    }
    const chip = chipOf(part)
    const key = `${part.kind}-${index}`
    segments.push(chip ? { key, chip } : { key, text: text.slice(skip) })
    if (!isMention) skip = 0
  }
  return segments
}

/** Splits a prompt into runs of text and chips if only its text is known. */
export function buildPlainPromptSegments(text: string): PromptChipSegment[] {
  const command = LEADING_COMMAND.exec(text)
  const segments: PromptChipSegment[] = command
    ? [{ key: 'command', chip: { kind: 'command', command: command[1]! } }]
    : []
  let position = command?.[0].length ?? 0
  const addText = (end: number) =>
    end > position && segments.push({ key: `text-${position}`, text: text.slice(position, end) })
  for (const { 1: captured, index } of text.matchAll(SKILL_TOKEN)) {
    const name = captured!.replace(/[:.-]+$/, '')
    addText(index)
    segments.push({ key: `skill-${index}-${name}`, chip: { kind: 'skill', name } })
    position = index + 1 + name.length
  }
  addText(text.length)
  return segments
}

function partText(part: MessageContentPart): string {
  switch (part.kind) {
    case 'text':
      return part.text
    case 'skill':
      return part.invocation
    case 'diff_comment':
      return reviewCommentText(part)
    case 'file':
      return part.source === 'attachment' ? '' : part.path
    case 'mcp':
      return `@${part.name}`
    case 'thread':
      return `@${threadMentionLabel(part)}`
    default:
      return ''
  }
}

function chipOf(part: MessageContentPart): PromptChip | undefined {
  if (part.kind === 'diff_comment') return { kind: 'diff_comment', block: part }
  return part.kind === 'text' || part.kind === 'image' ? undefined : part
}
