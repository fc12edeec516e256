import { randomUUID } from 'node:crypto'
import type {
  ContentBlock,
  ContentChunk,
  SessionUpdate,
  ToolCallUpdate,
} from '@agentclientprotocol/sdk/unstable'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { isSameData } from '../../renderer/contracts/helpers/isSameData.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import type {
  RuntimeEvent,
  RuntimePayload,
  RuntimeStream,
} from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { Failure, Outcome, StoppedAs } from '../threads/turnOutcome.ts'
import { createSubAgentSessions } from './subAgentSessions.ts'
import {
  commandOutput,
  EXIT_CODE_LINE,
  isSubAgentCall,
  acceptedPlan,
  mergeToolCall,
  planSteps,
  startedWorkflow,
  toolItemType,
  toolPayload,
  wasStoppedByUser,
  type PlanStep,
  type ToolCallState,
  type ToolItemType,
} from './toolPayload.ts'

/** Turns what an agent reports into the events of a thread's timeline. */
export type UpdateMapper = {
  /** `subSessionId` is only set for updates of a sub-agent. */
  map(update: SessionUpdate, subSessionId?: string): RuntimeEvent[]
  /** Adds details to a tool call from the question that the agent asks the user about it. */
  mapQuestion(call: ToolCallUpdate, sessionId?: string): RuntimeEvent[]
  /**
   * Returns a tool call with everything known about it. When some agents ask for permission, they only send
   * the call's id.
   */
  withKnown(call: ToolCallUpdate): ToolCallUpdate
  /** Returns the id of the timeline item that shows a tool call. */
  itemOf(toolCallId: string): string | undefined
  /**
   * Call when the user has refused a tool call. The result that the agent reports for the call is then left
   * out, because it is written for the agent's model.
   */
  refuse(toolCallId: string): void
  /**
   * Call when the agent is told to stop. Calls that fail afterwards are shown as cancelled, or as interrupted
   * if the host is ending.
   */
  stopping(as: StoppedAs): void
  /**
   * Shows a notice that the agent is trying to reach its model's service again. Further attempts change the
   * same notice, until the model continues.
   */
  retry(message: string): RuntimeEvent[]
  /** Shows the output of a command that the host runs for the agent. */
  terminalOutput(terminalId: string, text: string): RuntimeEvent[]
  /** Whether the session belongs to a running sub-agent, which may outlive the turn. */
  isSubAgentAtWork(sessionId: string | undefined): boolean
  /** Whether any tool call or sub-agent is still running. */
  readonly hasOpenCalls: boolean
  /** Ends the agent's current message, because its next words answer a newer message from the user. */
  endMessage(): RuntimeEvent[]
  /**
   * Closes all texts, plans and tool calls that are still open, except those of sub-agents that continue in
   * the background. Calls without an end count as failed.
   */
  endTurn(outcome: Outcome): RuntimeEvent[]
  /** Completes the messages and tool calls that the agent has still sent after its turn was stopped. */
  endLastWords(): RuntimeEvent[]
}

/** How Claude reports that its service has refused the login. */
const REFUSAL = /^.{0,40}\bAPI Error: /

type Image = { kind: 'image'; mimeType: string; dataUrl: string }
/** A message that may continue, with more text or more images. */
type OpenText = {
  itemId: string
  stream?: RuntimeStream
  images?: Image[]
  messageId: string | undefined
  /** The beginning of the message. If it turns out to only repeat a failure, the message is removed again. */
  said?: string
}
/** Who has written a text: the id of a sub-agent's timeline item, or undefined for the thread's own agent. */
type Speaker = string | undefined
type OpenCall = {
  itemId: string
  speaker: Speaker
  /** The id with which the call's sub-agent marks its steps. */
  agentId?: string
  type: ToolItemType
  state: ToolCallState
  /** The content of the call's timeline item, as clients last received it. */
  payload: RuntimePayload
  output: string | undefined
  hasPrinted?: boolean
  isDone: boolean
  isRefused: boolean
  /**
   * Whether the sub-agent that this call has started now reports its own progress. Updates of the call are
   * then ignored.
   */
  isHandedOver?: boolean
  /**
   * Whether the turn of this call has ended. If the agent stopped the call at the end of the turn, it may
   * still report the call's result later.
   */
  isPast: boolean
}

const RETRY = 'retry-'
const MAX_FAILURE_LENGTH = 10_000
/** Limits the output that is kept until a command has a timeline item. Some commands never get one. */
const MAX_EARLY_LENGTH = 100_000
/**
 * Limits how many images are joined into one message. Each new image sends the whole message again, which has
 * to fit into one frame of the socket.
 */
const MAX_JOINED_IMAGES = { count: 24, length: 6_000_000 }

export function createUpdateMapper(threadId: string): UpdateMapper {
  const texts = new Map<Speaker, OpenText>()
  let isStopping = false
  let isCutOff = false
  let retryId: string | undefined
  const plans = new Map<Speaker, string>()
  const subAgents = createSubAgentSessions(threadId)
  const calls = new Map<string, OpenCall>()
  /**
   * The timeline items that show the output of terminals. `early` collects a terminal's output until it has
   * an item.
   */
  const terminals = new Map<string, { itemId?: string; early: string }>()

  function closeText(speaker: Speaker): RuntimeEvent[] {
    const text = texts.get(speaker)
    texts.delete(speaker)
    return text ? [{ type: 'item.completed', threadId, itemId: text.itemId }] : []
  }

  /** Starts a timeline item, which ends the current text of the same agent or sub-agent. */
  function start(
    speaker: Speaker,
    itemId: string,
    itemType: string,
    payload: RuntimePayload,
  ): RuntimeEvent[] {
    const started = { type: 'item.started' as const, threadId, itemId, itemType, payload }
    return [...closeText(speaker), speaker ? { ...started, parentItemId: speaker } : started]
  }

  function speakerOf(update: Pick<ToolCallUpdate, '_meta'>, sessionId: string | undefined): Speaker {
    const told = subAgents.itemOf(sessionId) ?? calls.get(parentCallId(update) ?? '')?.itemId
    const agentId = valueAtPath(update._meta, ['github.com/copilot', 'agentId'])
    if (told || typeof agentId !== 'string') return told
    // Copilot doesn't say which tool call has started the sub-agent with this id. Sub-agents begin in the
    // order of their calls, so take the first call that has none yet.
    const delegations = [...calls.values()].filter(({ state, isPast }) => !isPast && isSubAgentCall(state))
    const call =
      delegations.find((known) => known.agentId === agentId) ??
      delegations.find((known) => !known.agentId && !known.isDone) ??
      delegations.at(-1)
    if (call) call.agentId ??= agentId
    return call?.itemId
  }

  /**
   * Returns the sub-agent for which the agent is waiting. Text that isn't marked with its author is
   * attributed to this sub-agent.
   */
  function awaitedSubAgent(): Speaker {
    const isAwaited = ({ state, isDone, isPast }: OpenCall) =>
      !isDone &&
      !isPast &&
      valueAtPath(state.rawInput, ['agent_type']) !== undefined &&
      valueAtPath(state.rawInput, ['mode']) !== 'background'
    return [...calls.values()].find(isAwaited)?.itemId
  }

  /**
   * Finds the tool call that has started a sub-agent, so that both share one timeline item. Usually, Claude
   * doesn't report this call, but it does if it had to ask the user about it. The sub-agent's name is then
   * the only link between the two.
   */
  function handOver(title: string | null | undefined, speaker: Speaker): string | undefined {
    const isItsCall = (call: OpenCall) =>
      !call.isDone &&
      !call.isPast &&
      call.speaker === speaker &&
      isSubAgentCall(call.state) &&
      ['description', 'name'].some((name) => valueAtPath(call.state.rawInput, [name]) === title)
    const call = title ? [...calls.values()].find(isItsCall) : undefined
    if (call) Object.assign(call, { isHandedOver: true, isDone: true })
    return call?.itemId
  }

  function appendText(
    stream: 'assistant_text' | 'reasoning_text',
    { content, messageId, _meta }: ContentChunk,
    speaker: Speaker,
  ): RuntimeEvent[] {
    if (content.type === 'image') return appendImage(content, messageId ?? undefined, speaker)
    let text = texts.get(speaker)
    const delta = plainText(content)
    // Some agents give their messages no ids, and end each message with an empty text.
    if (!delta) return text?.stream === stream ? closeText(speaker) : []
    const events: RuntimeEvent[] = []
    if (text?.stream !== stream || text.messageId !== (messageId ?? undefined)) {
      text = { itemId: randomUUID(), stream, messageId: messageId ?? undefined }
      const itemType = stream === 'assistant_text' ? 'assistant_message' : 'reasoning'
      const replyForm = _meta?.replyForm
      events.push(...start(speaker, text.itemId, itemType, isReplyForm(replyForm) ? { replyForm } : {}))
      texts.set(speaker, text)
    }
    const { said = '' } = text
    if (said.length <= MAX_FAILURE_LENGTH) text.said = said + delta
    events.push({ type: 'content.delta', threadId, itemId: text.itemId, stream, delta })
    return events
  }

  /**
   * Removes the agent's message if it only repeats the failure, or asks for a login. Some agents send such a
   * message as if it were an answer. A real answer stays, even if the login was lost in the middle of it.
   */
  function takeBack({ told = '', isSignedOut }: Failure): RuntimeEvent[] {
    const { itemId, stream, said = '' } = texts.get(undefined) ?? {}
    if (!itemId || stream !== 'assistant_text' || !said.trim()) return []
    if (!told.includes(said.trim()) && !(isSignedOut && REFUSAL.test(said.trim()))) return []
    return [{ type: 'content.delta', threadId, itemId, stream, delta: '', replace: true }]
  }

  /** Joins consecutive images into one message, which shows them side by side. */
  function appendImage(
    { mimeType, data }: { mimeType: string; data: string },
    messageId: string | undefined,
    speaker: Speaker,
  ): RuntimeEvent[] {
    const image: Image = { kind: 'image', mimeType, dataUrl: `data:${mimeType};base64,${data}` }
    const open = texts.get(speaker)
    const content = [...(open?.images ?? []), image]
    const length = content.reduce((sum, { dataUrl }) => sum + dataUrl.length, 0)
    const fits = content.length <= MAX_JOINED_IMAGES.count && length <= MAX_JOINED_IMAGES.length
    if (open?.images && open.messageId === messageId && fits) {
      open.images = content
      return [{ type: 'item.updated', threadId, itemId: open.itemId, payload: { content } }]
    }
    const itemId = randomUUID()
    const events = start(speaker, itemId, 'assistant_message', { content: [image] })
    texts.set(speaker, { itemId, images: [image], messageId })
    return events
  }

  function changeCall(update: ToolCallUpdate, speaker: Speaker, isNew = false): RuntimeEvent[] {
    const { toolCallId } = update
    // Models may use the same ids for calls in each turn, so the timeline's items need other ids.
    const known = calls.get(toolCallId)
    const call = !known || (isNew && known.isPast) ? startCall(update, speaker) : known
    if (call.isHandedOver) return []
    const { itemId } = call
    const events: RuntimeEvent[] = []
    call.isRefused ||= tellsOfRefusal(update)
    call.state = mergeToolCall(call.state, call.isRefused ? endOfRefused(update) : update)
    const isWhole = tellsWholeOutput(update)
    const text = printedText(update, call.hasPrinted && !isWhole)
    const printed = call.isRefused || (isStopping && STOP_NOTE.test(text)) ? '' : text
    call.hasPrinted ||= printed !== ''
    // The output of commands has its own stream. Other calls have it in their result.
    const isStreamed = call.type === 'command_execution' && printed !== ''
    if (printed && !isStreamed) call.state = withMoreOutput(call.state, printed)
    const { status, content } = call.state
    const isDone = status === 'completed' || status === 'failed'
    if (call.isPast && !isDone) return []
    const isUsersWish = status === 'failed' && (isStopping || call.isRefused || wasStoppedByUser(call.state))
    const told = toolPayload(call.type, call.state)
    const cancelled = { wasCancelled: true, ...(told.isSubAgent === true && { subAgentStatus: 'cancelled' }) }
    const payload = {
      ...told,
      ...(isUsersWish && cancelled),
      ...(status === 'failed' && isCutOff && { wasInterrupted: true }),
    }
    if (call !== known) events.push(...start(speaker, itemId, call.type, payload))
    if (isStreamed) events.push({ ...outputOf(itemId, printed), ...(isWhole && { replace: true }) })
    const output = call.type === 'command_execution' ? commandOutput(call.state) : undefined
    // A pending command hasn't printed anything yet. Gemini then sends its folder and its description.
    if (call !== known && status === 'pending') call.output = output
    if (output !== undefined && output !== call.output) {
      // Most agents send the whole output each time, but clients only need the new part.
      const known = call.output
      const goesOn = known !== undefined && output.startsWith(known)
      events.push(
        goesOn
          ? outputOf(itemId, output.slice(known.length))
          : { ...outputOf(itemId, output), replace: true },
      )
      call.output = output
    }
    for (const part of content ?? []) {
      if (part.type === 'terminal') events.push(...showTerminal(part.terminalId, itemId))
    }
    if (isDone) {
      call.isDone = true
      events.push(...closeText(itemId), { type: 'item.completed', threadId, itemId, payload })
    } else if (call === known && !isSameData(payload, call.payload)) {
      events.push({ type: 'item.updated', threadId, itemId, payload })
    }
    call.payload = payload
    const steps = update.rawInput === undefined ? undefined : planSteps(update.rawInput)
    return steps ? [...events, ...showPlan(steps, call.speaker)] : events
  }

  function startCall(update: ToolCallUpdate, speaker: Speaker): OpenCall {
    const state = mergeToolCall({}, update)
    const type = toolItemType(state)
    const flags = { isDone: false, isRefused: false, isPast: false }
    const call = { itemId: randomUUID(), speaker, type, state, payload: {}, output: undefined, ...flags }
    calls.set(update.toolCallId, call)
    return call
  }

  function showPlan(steps: readonly PlanStep[], speaker: Speaker): RuntimeEvent[] {
    const payload = { steps }
    const planId = plans.get(speaker)
    if (planId) return [{ type: 'item.updated', threadId, itemId: planId, payload }]
    // An empty plan only serves to replace one from an earlier turn. A sub-agent has no earlier turn, so
    // ignore its empty plan.
    if (steps.length === 0 && speaker) return []
    const itemId = randomUUID()
    plans.set(speaker, itemId)
    return start(speaker, itemId, 'plan', payload)
  }

  /** Closes the open texts, plans and tool calls of the agent and sub-agents that have stopped. */
  function settle(
    hasStopped: (speaker: Speaker) => boolean,
    { subAgentStatus = 'failed', remembersPast = false } = {},
  ): RuntimeEvent[] {
    const events = [...texts.keys()].filter(hasStopped).flatMap(closeText)
    for (const [speaker, itemId] of plans) {
      if (!hasStopped(speaker)) continue
      events.push({ type: 'item.completed', threadId, itemId })
      plans.delete(speaker)
    }
    for (const [id, call] of calls) {
      if (!hasStopped(call.speaker)) continue
      const { itemId, isDone, isPast } = call
      const payload = {
        status: 'error',
        ...(isStopping && { wasCancelled: true }),
        ...(isCutOff && { wasInterrupted: true }),
        ...(call.payload.isSubAgent === true && { subAgentStatus }),
      }
      if (isPast && !remembersPast) calls.delete(id)
      if (!isPast && !isDone) events.push({ type: 'item.completed', threadId, itemId, payload })
      call.isPast = true
    }
    return events
  }

  /** Hides the retry notice, because the model's service answers again or the turn has ended. */
  function endRetry(): RuntimeEvent[] {
    if (!retryId) return []
    const itemId = retryId
    retryId = undefined
    return [{ type: 'item.completed', threadId, itemId, payload: { message: '' } }]
  }

  function showTerminal(terminalId: string, itemId: string): RuntimeEvent[] {
    const known = terminals.get(terminalId)
    if (known?.itemId) return []
    terminals.set(terminalId, { itemId, early: '' })
    return known?.early ? [outputOf(itemId, known.early)] : []
  }

  function outputOf(itemId: string, delta: string) {
    return { type: 'content.delta' as const, threadId, itemId, stream: 'command_output', delta }
  }

  function map(update: SessionUpdate, subSessionId: string | undefined): RuntimeEvent[] {
    const speaker = speakerOf(update, subSessionId)
    switch (update.sessionUpdate) {
      case 'agent_message_chunk':
        return appendText('assistant_text', update, speaker ?? awaitedSubAgent())
      case 'agent_thought_chunk':
        return appendText('reasoning_text', update, speaker ?? awaitedSubAgent())
      case 'tool_call':
        if (isServerStart(update))
          return errorItem(threadId, { message: whyNotStarted(update), severity: 'warning' })
        return changeCall(withoutTag(update), speaker, true)
      case 'tool_call_update': {
        const { toolCallId: _id, _meta: _unshown, ...rest } = withoutTag(update)
        const isNews =
          Object.values(rest).some((value) => value != null) ||
          printedText(update) !== '' ||
          startedWorkflow(update) !== undefined ||
          acceptedPlan(update) !== undefined
        return isNews ? changeCall(withoutTag(update), speaker) : []
      }
      case 'plan':
        return showPlan(
          update.entries.map(({ content, status }) => ({ step: content, status })),
          speaker,
        )
      case 'subagent_update': {
        const isNew = subAgents.itemOf(update.sessionId) === undefined
        const shownAs = isNew ? handOver(update.title, speaker) : undefined
        const events = subAgents.change(update, speaker, shownAs)
        const itemId = subAgents.itemOf(update.sessionId)
        const leftOpen = subAgents.isRunning(itemId) ? [] : settle((other) => other === itemId)
        return [...(isNew ? closeText(speaker) : []), ...leftOpen, ...events]
      }
      case 'session_message':
        return subAgents.message(update)
      case 'usage_update': {
        const { used, size, cost } = update
        // A sub-agent has a separate context, so only show its size on the sub-agent's item.
        if (speaker) {
          return [
            { type: 'item.updated', threadId, itemId: speaker, payload: { progress: { tokens: used } } },
          ]
        }
        return [
          {
            type: 'context.updated',
            threadId,
            usage: { usedTokens: used, ...(size > 0 && { maxTokens: size }) },
          },
          ...(cost ? [{ type: 'usage.spent' as const, threadId, cost }] : []),
        ]
      }
      case 'notice': {
        const message = [update.title, update.description].filter(Boolean).join('\n')
        if (update.severity === 'error') return errorItem(threadId, { message })
        const isNotice = update.severity === 'info'
        return errorItem(threadId, { message, severity: 'warning', ...(isNotice && { isNotice }) })
      }
      default:
        // All other updates concern the session and not its timeline, or are of kinds that the host doesn't
        // request.
        return []
    }
  }

  return {
    map(update, subSessionId) {
      const events = map(update, subSessionId)
      return subSessionId || !events.some(({ type }) => type === 'item.started' || type === 'content.delta')
        ? events
        : [...endRetry(), ...events]
    },
    retry(message) {
      if (retryId) return [{ type: 'item.updated', threadId, itemId: retryId, payload: { message } }]
      retryId = `${RETRY}${randomUUID()}`
      const payload = { message, severity: 'warning' }
      return [{ type: 'item.started', threadId, itemId: retryId, itemType: 'error', payload }]
    },
    mapQuestion({ rawInput, ...call }, sessionId) {
      const asked = calls.get(call.toolCallId)
      // An ended call asks nothing, so this is another one with the same id.
      const isNew = asked?.isPast === true && asked.isDone
      const state = isNew ? undefined : asked?.state
      const known = state?.rawInput
      // When OpenCode asks for access to files outside of the project's folder, it uses the id of the tool
      // call, but the kind "other". So keep the kind of the tool call.
      const kind = call.kind === 'other' ? (state?.kind ?? call.kind) : call.kind
      // The agent's question may name the fields of the input differently than the tool call. Clients only
      // support the tool call's names, so prefer those.
      const input = isRecord(rawInput) && isRecord(known) ? { ...rawInput, ...known } : (known ?? rawInput)
      const question = { ...call, ...(kind && { kind }), rawInput: input }
      return changeCall(question, speakerOf(call, sessionId), isNew)
    },
    withKnown(call) {
      const known = calls.get(call.toolCallId)?.state ?? {}
      const merged = { ...mergeToolCall(known, call), toolCallId: call.toolCallId }
      // OpenCode's question has the command, but not its folder, which only the tool call names.
      return isRecord(known.rawInput) && isRecord(merged.rawInput)
        ? { ...merged, rawInput: { ...known.rawInput, ...merged.rawInput } }
        : merged
    },
    itemOf: (toolCallId) => calls.get(toolCallId)?.itemId,
    refuse(toolCallId) {
      const call = calls.get(toolCallId)
      if (call) call.isRefused = true
    },
    stopping(as) {
      if (as === 'cancelled') isStopping = true
      else {
        isCutOff = true
        subAgents.cutOff()
      }
    },
    terminalOutput(terminalId, output) {
      const known = terminals.get(terminalId)
      if (known?.itemId) return [outputOf(known.itemId, output)]
      terminals.set(terminalId, { early: ((known?.early ?? '') + output).slice(-MAX_EARLY_LENGTH) })
      return []
    },
    isSubAgentAtWork: (sessionId) => subAgents.isRunning(subAgents.itemOf(sessionId)),
    get hasOpenCalls() {
      return subAgents.isAnyRunning || [...calls.values()].some(({ isDone, isPast }) => !isDone && !isPast)
    },
    endMessage: () => closeText(undefined),
    endTurn(outcome) {
      const { kind } = outcome
      const ofAnswer = kind === 'failed' ? takeBack(outcome) : []
      // If the end of the host has interrupted the turn, nobody has cancelled it. So its open calls and
      // sub-agents count as failed.
      const end = kind === 'interrupted' ? 'failed' : kind === 'unfinished' ? 'completed' : kind
      isStopping ||= end === 'cancelled'
      const ofSubAgents = subAgents.endTurn(end)
      const ofTurn = settle((speaker) => !subAgents.isRunning(speaker), {
        subAgentStatus: end === 'cancelled' ? end : 'failed',
      })
      isStopping = false
      return [...endRetry(), ...ofAnswer, ...ofTurn, ...ofSubAgents]
    },
    endLastWords() {
      const events = settle(() => true, { subAgentStatus: 'cancelled', remembersPast: true })
      isStopping = false
      return events
    },
  }
}

/**
 * Whether the item is a notice that the agent tries to reach its model's service again. Once the service
 * answers or the turn ends, the notice gets an empty message, which hides it.
 */
export const isRetryNotice = ({ id, type }: { id: string; type: string }): boolean =>
  type === 'error' && id.startsWith(RETRY)

/**
 * Returns an error for the timeline. It's an item like any other, so that live clients and those that load
 * the history have it under the same id.
 */
export function errorItem(
  threadId: string,
  payload: { message: string; reason?: string; severity?: 'warning'; isNotice?: true },
): RuntimeEvent[] {
  const itemId = `err-${randomUUID()}`
  return [
    { type: 'item.started', threadId, itemId, itemType: 'error', payload },
    { type: 'item.completed', threadId, itemId },
  ]
}

/**
 * Whether this is the failed call with which Codex reports that it couldn't start an MCP server. It often
 * arrives long after the turn. If it were shown as a call, the thread would look busy again, and a failed
 * thread would look finished.
 */
const isServerStart = ({ toolCallId, status }: ToolCallUpdate): boolean =>
  status === 'failed' && toolCallId.startsWith('mcp_startup.')

function whyNotStarted({ title, content }: ToolCallUpdate): string {
  const told = content?.map((part) => (part.type === 'content' ? plainText(part.content) : '')).join('\n')
  return told?.replace(/^\[[^\]]*\] /, '') || `${title} failed.`
}

/**
 * Leaves out the result of a refused call, which is for the model. The call counts as failed,
 * though some agents report it as completed.
 */
function endOfRefused({ toolCallId, status }: ToolCallUpdate): ToolCallUpdate {
  return { toolCallId, status: status === 'completed' ? 'failed' : status }
}

/**
 * Whether the update has the whole output of a command, and not only the new part. Claude sends such an
 * update when it has missed a part of the output, and at the end of each command, because it sends the last
 * lines in no other way.
 */
const tellsWholeOutput = ({ _meta }: ToolCallUpdate): boolean =>
  typeof valueAtPath(_meta, ['terminal_output', 'data']) === 'string'

/**
 * Returns the output in an update from an agent that runs commands itself: either the new part, or everything
 * that the command has printed.
 */
function printedText({ _meta }: ToolCallUpdate, goesOn = false): string {
  const text =
    valueAtPath(_meta, ['terminal_output', 'data']) ?? valueAtPath(_meta, ['terminal_output_delta', 'data'])
  if (typeof text !== 'string') return ''
  return goesOn ? text : text.replace(EXIT_CODE_LINE, '')
}

/** Claude's note to its model that the user has refused or stopped a call. Arrives as the call's output. */
const STOP_NOTE = /^(?:```\n)?The user doesn't want to proceed with this tool use\./

/**
 * Whether the update shows that the user has refused the call. When a resumed session repeats its history,
 * nothing else shows this.
 */
function tellsOfRefusal(update: ToolCallUpdate): boolean {
  if (update.status !== 'failed') return false
  const told = update.content?.map((part) => (part.type === 'content' ? plainText(part.content) : '')) ?? []
  return [printedText(update), ...told].some((text) => STOP_NOTE.test(text))
}

function withMoreOutput(state: ToolCallState, text: string): ToolCallState {
  const { rawOutput } = state
  const before = valueAtPath(rawOutput, ['output'])
  return {
    ...state,
    rawOutput: {
      ...(isRecord(rawOutput) && rawOutput),
      output: `${typeof before === 'string' ? before : ''}${text}`,
    },
  }
}

/**
 * Returns the id of the call that has started the sub-agent of this step.
 * The protocol has no field for it yet.
 */
function parentCallId({ _meta }: Pick<ToolCallUpdate, '_meta'>): string | undefined {
  const id = valueAtPath(_meta, ['claudeCode', 'parentToolUseId']) ?? valueAtPath(_meta, ['parentToolCallId'])
  return typeof id === 'string' ? id : undefined
}

/** Whether the value is a form with questions for the user, which an agent can send with a message. */
function isReplyForm(value: unknown): boolean {
  const questions = valueAtPath(value, ['questions'])
  return (
    Array.isArray(questions) &&
    questions.every((entry) => typeof valueAtPath(entry, ['question']) === 'string')
  )
}

function plainText(content: ContentBlock): string {
  switch (content.type) {
    case 'text':
      return content.text
    case 'resource_link':
      return markdownLink(content.title ?? content.name, content.uri)
    case 'resource':
      return 'text' in content.resource ? content.resource.text : content.resource.uri
    default:
      return ''
  }
}

/** Escapes the address, because a space or a bracket would end the link too early. */
function markdownLink(label: string, address: string): string {
  const escaped = address.replace(/[ ()<>]/g, (mark) => `%${mark.charCodeAt(0).toString(16)}`)
  return `[${label.replace(/[\\[\]]/g, '\\$&')}](${escaped})`
}

function withoutTag<T extends { sessionUpdate: string }>({ sessionUpdate: _tag, ...rest }: T) {
  return rest
}
