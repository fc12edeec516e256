/*
 * Turns the parent conversation into one bounded text for a side chat's agent, with the position
 * of its items. The budget comes from the thread's context size, and items are then read from the
 * newest backwards until it is used up. Each item is turned into text on its own, with long tool
 * output cut, and the collected texts are finally put back in oldest-first order behind the first
 * request.
 */
import { planProposalText } from '../../contracts/helpers/proposedPlan.ts'
import { questionAnswersText } from '../../contracts/helpers/questionAnswersText.ts'
import type { HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import {
  CONVERSATION_SNAPSHOT_MAX_CHARS,
  type ClientContext,
} from '../../contracts/records/threads/threadInput.ts'
import { sideChatSnapshotBudget, transcriptEntryForItem } from '../../threads/submissions/transcripts.ts'
import { t } from '../../frame/text/t.ts'
import { getThread } from '../../state/selectors/records.ts'
import { itemsNewestFirst } from '../../threads/history/itemsNewestFirst.ts'
import { readFirstRequest } from '../../threads/history/readFirstRequest.ts'
import { cleanTerminalText } from '../../state/conversation/projection/cleanTerminalText.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { readableValue, toolResultText } from '../../timeline/rows/tools/readableValue.ts'

/*
 * Builds the snapshot of the parent conversation that a side chat's agent receives. It is English in every
 * language, because only agents read it.
 */

const PREAMBLE =
  'Current snapshot of the parent conversation, oldest turn first. This replaces earlier parent snapshots and is background for the current side question. Bounded tool output is included; omissions are marked.\n\n'
const OMITTED = '[earlier turns omitted]'
const GAP = '\n\n'
/**
 * Applies to the output part of an item, so the labels and status lines around it come on top.
 */
const ITEM_MAX_CHARS = 6000
const FIELD_MAX_CHARS = 500

/**
 * Reads the parent conversation for a side chat. Call it for every message, because the parent conversation
 * continues meanwhile.
 */
export async function captureParentConversationContext(source: Thread): Promise<ClientContext | undefined> {
  // The stored record is preferred, because the passed one may be an older copy.
  const thread = getThread(source.id) ?? source
  const budget = Math.min(sideChatSnapshotBudget(thread.config.contextSize), CONVERSATION_SNAPSHOT_MAX_CHARS)
  try {
    const conversationSnapshot = await buildParentConversationSnapshot(itemsNewestFirst(thread), budget, () =>
      readFirstRequest(thread),
    )
    // Without a snapshot the whole context is undefined, not an object with an empty field.
    return conversationSnapshot && { conversationSnapshot }
  } catch (cause) {
    throw new Error(t("The side chat isn't available. Check the connection to the host and try again."), {
      cause,
    })
  }
}

/**
 * Includes the first request, and as many of the newest items as fit into `budget`. Stops reading after that.
 */
export async function buildParentConversationSnapshot(
  newestFirst: AsyncIterable<HostRuntimeItem> | Iterable<HostRuntimeItem>,
  budget: number,
  readFirst: () => Promise<HostRuntimeItem | undefined>,
): Promise<ClientContext['conversationSnapshot']> {
  // Sets aside room for the preamble, the omission mark and a first request of up to
  // ITEM_MAX_CHARS before any new item is counted. A small budget makes this negative from the
  // start, and then the first item with text ends the loop.
  let left = budget - PREAMBLE.length - ITEM_MAX_CHARS - OMITTED.length - GAP.length
  const newest: { item: HostRuntimeItem; text: string }[] = []
  for await (const item of newestFirst) {
    const text = parentSnapshotItemText(item)
    if (!text) continue
    left -= text.length + GAP.length
    // Stops at the first item that doesn't fit, even if an older, shorter one would, so the newest
    // items form a run without unmarked holes.
    if (left < 0) break
    newest.push({ item, text })
  }
  const isCut = left < 0
  // When the loop was cut, the first request was probably not reached and has to be read
  // separately. Otherwise it is the last user message in this newest-first list, which is the
  // oldest one.
  const first = isCut ? await readFirst() : newest.findLast(({ item }) => item.type === 'user_message')?.item
  const request = first && parentSnapshotItemText(first)
  // Leaves out the request by its id, so that it doesn't appear twice, and restores the
  // oldest-first order.
  const others = newest.filter(({ item }) => item.id !== first?.id).reverse()
  if (!request && others.length === 0) return undefined
  let text = PREAMBLE + [request, isCut && OMITTED].filter(Boolean).join(GAP)
  const items =
    first && request && !isCut
      ? [{ id: first.id, start: PREAMBLE.length, end: text.length, isOpen: false }]
      : []
  for (const { item, text: said } of others) {
    if (text !== PREAMBLE) text += GAP
    // Taken after the gap is added, so that slicing the text from start to end gives exactly the
    // item's own text.
    const start = text.length
    text += said
    items.push({ id: item.id, start, end: text.length, isOpen: item.state !== 'completed' })
  }
  return { text, items }
}

export function parentSnapshotItemText(item: HostRuntimeItem): string | undefined {
  const { type, payload, streams } = item
  const field = (name: string) => (typeof payload[name] === 'string' ? payload[name] : '')
  // An empty or non-string status in the payload falls back to the state of the item.
  const status = `Status: ${field('status') || item.state}`
  const result = () => toolResultText(payload.result) ?? readableValue(payload.result)
  switch (type) {
    case 'question_answer': {
      const answers = questionAnswersText(payload)
      return answers && boundToolOutput(answers)
    }
    case 'command_execution':
      return [
        `Command: ${field('command').slice(0, FIELD_MAX_CHARS)}`,
        typeof payload.exitCode === 'number' ? `${status}, exit ${payload.exitCode}` : status,
        boundToolOutput(`${field('errorMessage')}\n${streams.command_output || result()}`),
      ].join('\n')
    case 'tool_call':
    case 'mcp_tool_call':
    case 'dynamic_tool_call':
      // Shorten a plan less than the arguments of other tools, because the user may be asking about it.
      if (planProposalText(payload)) break
      return [
        `Tool: ${(field('name') || field('title') || type).slice(0, FIELD_MAX_CHARS)}`,
        status,
        readableValue(payload.args).slice(0, FIELD_MAX_CHARS),
        boundToolOutput(result()),
      ].join('\n')
  }
  // Handles the remaining types, and also tool calls that carry a plan, which leave the switch
  // through the break.
  return transcriptEntryForItem(item as RuntimeItem, ITEM_MAX_CHARS)?.text
}

function boundToolOutput(output: string): string {
  const text = cleanTerminalText(output)
  // Keeps the end of the output and drops its beginning. For example, 7001 characters become the
  // mark and the last 6000.
  return text.length > ITEM_MAX_CHARS ? `[output truncated]\n${text.slice(-ITEM_MAX_CHARS)}` : text
}
