import { planProposalText } from '../../contracts/helpers/proposedPlan.ts'
import { questionAnswersText } from '../../contracts/helpers/questionAnswersText.ts'
import { CHAT_TRANSCRIPT_MAX_CHARS } from '../../contracts/wire/limits.ts'
import { withoutHandoffIntro } from '../../contracts/records/threads/handoffContextIntro.ts'
import type { DiffCommentSegment } from '../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { KnownRuntimeItemType } from '../../contracts/records/threads/runtimeEvent.ts'
import type { ExtractedContext } from '../../contracts/records/threads/threadInput.ts'
import { reviewCommentText } from '../../runtime/values/segments.ts'
import { assistantItemText } from '../../state/conversation/projection/assistantText.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'

/*
 * Renders conversations as plain text for agents. The text is always English, whatever the app's language,
 * because only agents read it.
 */

export const TRANSCRIPT_BUDGET_CHARS = 400_000
/**
 * Maximum lengths of a single message in a transcript. Uses the first one with which all messages fit, or
 * else the last.
 */
const ENTRY_CAPS = [Infinity, 100_000, 25_000, 6000] as const
const SMALLEST_CAP = ENTRY_CAPS[3]
const TRANSCRIPT_ACTIVITY_MAX_CHARS = 500
const TRANSCRIPT_MARKER_RESERVE = 25
const SEPARATOR = '\n\n'

export type TranscriptEntry = { text: string; tier: 'conversation' | 'activity'; isUserMessage?: boolean }

type Fields = Record<string, unknown>

const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value ? (value as Fields) : {})
const textOf = (value: unknown) => (typeof value === 'string' ? value : '')
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const lines = (texts: string[]) => texts.filter(Boolean).join('\n')

const keepHead = (text: string, most: number) =>
  text.length > most ? `${text.slice(0, most)}\n[message truncated]` : text
const keepTail = (text: string, most: number) =>
  text.length > most ? `[message truncated]\n${text.slice(text.length - most)}` : text

export function messagePartText(part: unknown, includesText: boolean): string {
  const { kind, text, path, name, title, threadId, invocation } = fieldsOf(part)
  const mention = (label: unknown) => textOf(label) && `@${textOf(label)}`
  if (kind === 'text') return includesText ? withoutHandoffIntro(textOf(text)) : ''
  if (kind === 'file') return mention(path)
  if (kind === 'mcp') return mention(name)
  if (kind === 'thread') return mention(title) || mention(threadId)
  if (kind === 'skill') return textOf(invocation) || mention(name)
  if (kind === 'diff_comment') return reviewCommentText(part as DiffCommentSegment)
  if (kind === 'image') return mention(path) || (textOf(name) ? `[image: ${textOf(name)}]` : '[image]')
  return ''
}

const partTexts = (payload: unknown, includesText: boolean) =>
  listOf(fieldsOf(payload).content).map((part) => messagePartText(part, includesText))

/**
 * Returns a user's message as text. Mentions stay within their sentence, but files and comments get separate
 * lines.
 */
export const userMessageText = (payload: unknown) =>
  listOf(fieldsOf(payload).content)
    .map((part) => {
      const { kind, source } = fieldsOf(part)
      const text = messagePartText(part, true)
      const isApart = source === 'attachment' || kind === 'image' || kind === 'diff_comment'
      return isApart && text ? `${text}\n` : text
    })
    .join('')
    .trim()

export const assistantMessageText = (item: RuntimeItem) =>
  lines([assistantItemText(item), ...partTexts(item.payload, false)])

export function transcriptEntryForItem(
  item: RuntimeItem,
  cap: number = SMALLEST_CAP,
): TranscriptEntry | undefined {
  const field = (name: string) => textOf(fieldsOf(item.payload)[name])
  const said = (label: string, text: string, cut = keepHead) =>
    text ? ({ tier: 'conversation', text: `${label}:\n${cut(text, cap)}` } as const) : undefined
  const switched = (what: string, from: string, to: string) =>
    from && to
      ? ({ tier: 'conversation', text: `[Thread switched ${what}: ${from} → ${to}]` } as const)
      : undefined
  const did = (label: string, text: string) =>
    text
      ? ({ tier: 'activity', text: keepHead(`${label}: ${text}`, TRANSCRIPT_ACTIVITY_MAX_CHARS) } as const)
      : undefined
  // A newer host may send unknown types, which are skipped.
  const kind = item.type as KnownRuntimeItemType
  switch (kind) {
    case 'user_message': {
      // The user may have stopped this message, so the agent must not take it for a request.
      const wasStopped = item.payload.isUnsent || item.payload.isOnlyContext
      const label = wasStopped
        ? 'User, in a message that was stopped or failed before any agent read it'
        : 'User'
      const entry = said(label, userMessageText(item.payload))
      return entry && { ...entry, isUserMessage: true }
    }
    case 'assistant_message':
      return said('Assistant', assistantMessageText(item), keepTail)
    case 'plan':
      return said('Plan', lines(listOf(fieldsOf(item.payload).steps).map(stepLine)), keepTail)
    case 'goal':
      return said(field('status') ? `Goal (${field('status')})` : 'Goal', field('objective'))
    case 'error':
      return said('Error', field('message'))
    case 'provider_handoff':
      return switched('provider', field('fromAgentKind'), field('toAgentKind'))
    case 'model_switch':
      return switched('model', field('fromModel'), field('toModel'))
    case 'command_execution':
      return did('Command', field('command'))
    case 'file_change':
      return did(`File ${field('changeKind') || 'change'}`, field('path'))
    case 'question_answer': {
      const answers = questionAnswersText(item.payload)
      return answers ? { tier: 'conversation', text: keepHead(answers, cap) } : undefined
    }
    case 'tool_call': {
      const label = item.payload.wasCancelled
        ? 'Proposed plan, which the user did not accept'
        : 'Proposed plan'
      return said(label, planProposalText(item.payload) ?? '')
    }
    case 'reasoning':
    case 'mcp_tool_call':
    case 'dynamic_tool_call':
    case 'image_view':
    case 'web_search':
    case 'pending_request':
      return undefined
    default:
      kind satisfies never
      return undefined
  }
}

function stepLine(value: unknown): string {
  const { step, status } = fieldsOf(value)
  return textOf(step) && `- [${textOf(status) || 'pending'}] ${textOf(step)}`
}

const costOf = ({ text }: TranscriptEntry) => text.length + SEPARATOR.length + TRANSCRIPT_MARKER_RESERVE

/**
 * Renders a thread as text. Includes the first request, then the newest turns. Commands and edits fill the
 * remaining space.
 */
export function buildThreadTranscript(
  items: readonly RuntimeItem[],
  budget = TRANSCRIPT_BUDGET_CHARS,
): string | undefined {
  const entriesWithin = (cap: number) =>
    items.flatMap((item) => (!item.parentItemId && transcriptEntryForItem(item, cap)) || [])
  const fits = (all: readonly TranscriptEntry[]) =>
    all.reduce((sum, entry) => sum + costOf(entry), 0) <= budget
  let entries: TranscriptEntry[] = []
  for (const cap of ENTRY_CAPS) {
    entries = entriesWithin(Math.max(0, Math.min(cap, budget - 100)))
    if (fits(entries)) break
  }
  const taken = new Set<TranscriptEntry>()
  let left = budget
  function take(entry: TranscriptEntry): boolean {
    const cost = costOf(entry)
    if (taken.has(entry) || cost > left) return taken.has(entry)
    left -= cost
    taken.add(entry)
    return true
  }
  const request = entries.find(({ isUserMessage }) => isUserMessage)
  if (request) take(request)
  for (const tier of ['conversation', 'activity'])
    for (const entry of entries.toReversed()) if (entry.tier === tier && !take(entry)) break

  const pieces: string[] = []
  entries.forEach((entry, index) => {
    if (!taken.has(entry)) return
    const before = entries[index - 1]
    if (before && !taken.has(before))
      pieces.push(pieces.length > 0 ? '[turns omitted]' : '[earlier turns omitted]')
    pieces.push(entry.text)
  })
  return pieces.join(SEPARATOR) || undefined
}

/**
 * Renders only the messages of the user and the agent, without shortening single ones. If the whole text is
 * too long, its beginning is cut off.
 */
export function buildChatTranscript(items: readonly RuntimeItem[]): string {
  const text = items
    .filter(
      ({ type, parentItemId }) => !parentItemId && (type === 'user_message' || type === 'assistant_message'),
    )
    .flatMap((item) => transcriptEntryForItem(item, Infinity)?.text ?? [])
    .join(SEPARATOR)
  const marker = `[earlier chat truncated]${SEPARATOR}`
  return text.length > CHAT_TRANSCRIPT_MAX_CHARS
    ? marker + text.slice(marker.length - CHAT_TRANSCRIPT_MAX_CHARS)
    : text
}

export function transcriptContextFromItems(
  thread: Thread,
  sessionLabel: string,
  items: readonly RuntimeItem[],
  budget = TRANSCRIPT_BUDGET_CHARS,
): ExtractedContext | undefined {
  const preamble = `Chat history of this conversation from the ${sessionLabel} session, oldest turn first. Tool output is omitted; rerun commands if you need their results.${SEPARATOR}`
  const transcript = buildThreadTranscript(items, budget - preamble.length)
  if (!transcript) return undefined
  return {
    summary: preamble + transcript,
    sourceProvider: thread.agentKind,
    sourceSessionId: thread.sessionRef?.providerSessionId ?? thread.id,
    ...(thread.worktreePath && { worktreePath: thread.worktreePath }),
    extractedAt: new Date().toISOString(),
    contentKind: 'transcript',
  }
}

const CONTEXT_SHARE = 0.35
const CHARS_PER_TOKEN = 4
const LARGEST_BUDGET_CHARS = 4_000_000

/**
 * How many characters of a conversation a side chat may receive, or another agent that continues the thread.
 * Based on a context size such as "200k" or "1M".
 */
export function sideChatSnapshotBudget(contextSize: string | undefined): number {
  const [, amount, unit = ''] =
    /^(\d+(?:\.\d+)?)\s*([km])?$/.exec(contextSize?.trim().toLowerCase() ?? '') ?? []
  const tokens = Number(amount) * ({ k: 1e3, m: 1e6 }[unit] ?? 1)
  if (!(tokens > 0)) return TRANSCRIPT_BUDGET_CHARS
  return Math.min(LARGEST_BUDGET_CHARS, Math.round(tokens * CONTEXT_SHARE * CHARS_PER_TOKEN))
}
