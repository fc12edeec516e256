import { randomUUID } from 'node:crypto'
import { relative } from 'node:path'
import type {
  CreateElicitationRequest,
  CreateElicitationResponse,
  RequestPermissionRequest,
  RequestPermissionResponse,
  ToolCallUpdate,
} from '@agentclientprotocol/sdk/unstable'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import type {
  HostRuntimeItem,
  RuntimeEvent,
  RuntimePayload,
} from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { callText, mergeToolCall, toolName } from '../agents/toolPayload.ts'
import { fitsFrame, leftOutNotice } from './fitEvents.ts'
import {
  answerForm,
  answerQuestions,
  isChoice,
  type Question,
  questionRecord,
  questionsOfForm,
  userQuestions,
} from './userQuestions.ts'

/** The questions of one agent that the user hasn't answered yet. */
export type OpenRequests = {
  /**
   * Asks the user for permission. `itemId`: the timeline item of the tool call, which has the command or the
   * diff that some agents leave out of their question. `withdrawn`: aborts when the question was answered
   * elsewhere, or the agent no longer needs an answer.
   */
  permission(
    request: RequestPermissionRequest,
    withdrawn?: AbortSignal,
    itemId?: string,
    asker?: Asker,
  ): Promise<RequestPermissionResponse>
  elicitation(
    request: CreateElicitationRequest,
    withdrawn?: AbortSignal,
    asker?: Asker,
  ): Promise<CreateElicitationResponse>
  /** Returns false if no question with this id is open. */
  answer(requestId: string, response: unknown): boolean
  /** Cancels all questions, except those for which `stillWaits` returns true. */
  cancelAll(stillWaits?: (question: Pick<Waiting, 'sessionId' | 'isForLater'>) => boolean): void
  /**
   * Call when the agent has finished without some answers. The user can still give them, but
   * the thread no longer waits for them.
   */
  defer(): void
  /** The open questions as timeline items, for clients that load the history. */
  items(): HostRuntimeItem[]
  /** What the thread waits for, if anything. */
  readonly status: 'needs_approval' | 'needs_reply' | undefined
}

/** Another agent that works for the thread. Its questions show its name, and are cancelled when it ends. */
export type Asker = { name: string; signal: AbortSignal }

type Waiting = {
  sessionId: string | undefined
  /**
   * The agent keeps working without the answer. The user can also answer after the
   * turn, which continues the conversation.
   */
  isForLater?: boolean | undefined
  isDeferred?: boolean
  status: 'needs_approval' | 'needs_reply'
  requestType: string
  payload: RequestPayload
  answer(response: unknown): void
  cancel(): void
}
type RequestPayload = {
  summary?: string
  /** The name of the agent that asks, if it isn't the thread's own. */
  asker?: string
  details: unknown
  options?: { optionId: string; label: string; kind: string }[]
}

export function createOpenRequests(
  { threadId, cwd }: { threadId: string; cwd(): string },
  report: (events: RuntimeEvent[]) => void,
): OpenRequests {
  const waiting = new Map<string, Waiting>()

  function open<T>(
    { status, sessionId, isForLater }: Pick<Waiting, 'status' | 'sessionId' | 'isForLater'>,
    asked: RequestPayload,
    read: (response: unknown) => T,
    cancelled: T,
    { withdrawn, asker }: { withdrawn: AbortSignal | undefined; asker: Asker | undefined },
    questions?: readonly Question[],
  ): Promise<T> {
    if (asker?.signal.aborted || withdrawn?.aborted) return Promise.resolve(cancelled)
    const payload = asker
      ? { ...asked, summary: [asker.name, asked.summary].filter(Boolean).join(': '), asker: asker.name }
      : asked
    // The question is too large to be sent to clients. Cancel it, because the user can't answer it.
    if (!fitsFrame(payload)) {
      report(leftOutNotice(threadId))
      return Promise.resolve(cancelled)
    }
    const record = recordOf(status, payload.summary, questions)
    const { itemId: askedItem } = (isRecord(payload.details) ? payload.details : {}) as { itemId?: string }
    /**
     * Marks the tool call as waiting for the user's permission, or removes the mark. If the agent ends before
     * the user has answered, the mark stays.
     */
    const marked = (isUnanswered: boolean) =>
      askedItem
        ? [{ type: 'item.updated' as const, threadId, itemId: askedItem, payload: { isUnanswered } }]
        : []
    const requestId = randomUUID()
    const requestType = status === 'needs_reply' && payload.options ? 'tool_user_input' : 'permission'
    return new Promise((resolve) => {
      const itemId = `question-${requestId}`
      const close = (outcome: T, response?: unknown) => {
        waiting.delete(requestId)
        report([
          ...(record
            ? [{ type: 'item.completed' as const, threadId, itemId, payload: record(response) }]
            : []),
          ...(response === undefined && !withdrawn?.aborted ? [] : marked(false)),
          { type: 'request.resolved', threadId, requestId },
        ])
        resolve(outcome)
      }
      waiting.set(requestId, {
        sessionId,
        isForLater,
        status,
        requestType,
        payload,
        answer: (response) => close(read(response), response),
        cancel: () => close(cancelled),
      })
      for (const signal of [asker?.signal, withdrawn])
        signal?.addEventListener('abort', () => waiting.get(requestId)?.cancel())
      report([
        // Record the question at once, so that the conversation has it even if the host is killed.
        ...(record
          ? [
              {
                type: 'item.started' as const,
                threadId,
                itemId,
                itemType: 'question_answer',
                payload: record(),
              },
            ]
          : []),
        ...marked(true),
        { type: 'request.opened', threadId, requestId, requestType, payload },
      ])
    })
  }

  return {
    get status() {
      return [...waiting.values()].find(({ isDeferred }) => !isDeferred)?.status
    },
    permission(request, withdrawn, itemId, asker) {
      const { toolCall, options, sessionId } = request
      const questions = userQuestions(request)
      if (questions) {
        return open<RequestPermissionResponse>(
          { status: 'needs_reply', sessionId },
          { summary: toolCall.title ?? undefined, details: { userInputForm: { questions } } },
          (response) => answerQuestions(request, response),
          { outcome: { outcome: 'cancelled' } },
          { withdrawn, asker },
          questions,
        )
      }
      return open<RequestPermissionResponse>(
        { status: isChoice(request) ? 'needs_reply' : 'needs_approval', sessionId },
        {
          summary: shortTitle(toolCall, cwd()),
          details: {
            toolName: toolName(mergeToolCall({}, toolCall)),
            input: toolCall.rawInput ?? commandInTitle(toolCall),
            itemId,
            text: callText(toolCall),
          },
          options: options.map((option) => ({
            optionId: option.optionId,
            label: option.name,
            kind: option.kind,
          })),
        },
        (response) => {
          const { optionId } = (response ?? {}) as { optionId?: unknown }
          const known = options.some((option) => option.optionId === optionId)
          return {
            outcome: known ? { outcome: 'selected', optionId: String(optionId) } : { outcome: 'cancelled' },
          }
        },
        { outcome: { outcome: 'cancelled' } },
        { withdrawn, asker },
      )
    },
    elicitation(request, withdrawn, asker) {
      const questions = questionsOfForm(request)
      const { sessionId } = request as { sessionId?: string }
      const isForLater = valueAtPath(request, ['_meta', 'codex', 'delivery']) === 'async'
      if (questions) {
        return open<CreateElicitationResponse>(
          { status: 'needs_reply', sessionId, isForLater },
          { summary: request.message, details: { userInputForm: { questions } } },
          (response) => answerForm(questions, response),
          { action: 'cancel' },
          { withdrawn, asker },
          questions,
        )
      }
      return open<CreateElicitationResponse>(
        { status: 'needs_reply', sessionId, isForLater },
        { summary: request.message, details: request },
        (response) => {
          const { action } = (response ?? {}) as { action?: unknown }
          return typeof action === 'string' ? (response as CreateElicitationResponse) : { action: 'cancel' }
        },
        { action: 'cancel' },
        { withdrawn, asker },
      )
    },
    answer(requestId, response) {
      const request = waiting.get(requestId)
      request?.answer(response)
      return request !== undefined
    },
    cancelAll(stillWaits) {
      for (const request of waiting.values()) if (!stillWaits?.(request)) request.cancel()
    },
    defer() {
      for (const request of waiting.values()) if (request.isForLater) request.isDeferred = true
    },
    items: () =>
      [...waiting].map(([requestId, { requestType, payload }]) => ({
        id: `request-${requestId}`,
        type: 'pending_request',
        state: 'started',
        payload: { requestId, requestType, payload },
        streams: {},
      })),
  }
}

/**
 * Returns the timeline's record of a question and its answer. Requests for permission have none. A choice, or
 * a form that the host can't split into questions, stays in the conversation only if nobody has answered it.
 */
function recordOf(
  status: Waiting['status'],
  summary: string | undefined,
  questions: readonly Question[] | undefined,
): ((response?: unknown) => RuntimePayload) | undefined {
  if (questions) return (response) => questionRecord(questions, response)
  if (status !== 'needs_reply' || !summary) return undefined
  return (response) => questionRecord(response === undefined ? [{ id: '', question: summary }] : [])
}

export function isAllowed(
  { options }: RequestPermissionRequest,
  { outcome }: RequestPermissionResponse,
): boolean {
  if (outcome.outcome !== 'selected') return false
  const chosen = options.find(({ optionId }) => optionId === outcome.optionId)
  return chosen?.kind === 'allow_once' || chosen?.kind === 'allow_always'
}

/** Gemini sends a command only as the title of its call, without any input. */
const commandInTitle = ({ kind, title }: ToolCallUpdate) =>
  kind === 'execute' && title ? { command: title } : {}

/** Shortens the title if it is just the full path of the changed file. */
function shortTitle({ title, locations }: ToolCallUpdate, cwd: string): string | undefined {
  const isPath = locations?.some(({ path }) => path === title)
  return title && isPath ? relative(cwd, title) : (title ?? undefined)
}
