import { setTimeout as wait } from 'node:timers/promises'
import type {
  CreateElicitationRequest,
  CreateElicitationResponse,
  RequestPermissionRequest,
  RequestPermissionResponse,
} from '@agentclientprotocol/sdk/unstable'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { expandReplaceAll } from '../agents/expandReplaceAll.ts'
import type { UpdateMapper } from '../agents/updateMapper.ts'
import { isAllowed, type OpenRequests } from './openRequests.ts'

type Parts = {
  mapper: UpdateMapper
  requests: OpenRequests
  report(events: RuntimeEvent[]): void
  /** Called before each question. */
  onAsk(): void
  /** Whether the agent was told to stop. Its further questions don't reach the user. */
  isStopped(): boolean
  /** Whether the host is ending, which cancels all questions without an answer from the user. */
  isHostEnding(): boolean
  /** Returns the answer if the user needn't be asked. */
  answerUnasked(request: RequestPermissionRequest): Promise<RequestPermissionResponse | undefined>
}

/**
 * How long the user's answer to a question may take to reach the agent. Some agents ignore messages until
 * then.
 */
const ANSWER_WAY_MS = 100

/** Passes an agent's questions to the user, except those that the user needn't or can't answer. */
export class AgentQuestions {
  readonly #parts: Parts
  /** The agent's open questions. Each settles once its answer has reached the agent. */
  readonly #open = new Set<Promise<void>>()

  constructor(parts: Parts) {
    this.#parts = parts
  }

  /** Settles when the answers to all open questions have reached the agent. Undefined if none is open. */
  get whenAnswered(): Promise<unknown> | undefined {
    return this.#open.size > 0 ? Promise.all(this.#open) : undefined
  }

  permission(asked: RequestPermissionRequest, withdrawn?: AbortSignal): Promise<RequestPermissionResponse> {
    return this.#track(this.#askPermission(asked, withdrawn))
  }

  async #askPermission(
    asked: RequestPermissionRequest,
    withdrawn?: AbortSignal,
  ): Promise<RequestPermissionResponse> {
    const { mapper, requests, report, onAsk, isStopped, isHostEnding, answerUnasked } = this.#parts
    onAsk()
    report(mapper.mapQuestion(asked.toolCall, asked.sessionId))
    const content = await expandReplaceAll(mapper.withKnown(asked.toolCall))
    if (content && !withdrawn?.aborted)
      report(mapper.mapQuestion({ ...asked.toolCall, content }, asked.sessionId))
    const request = { ...asked, toolCall: mapper.withKnown(asked.toolCall) }
    const { toolCallId } = request.toolCall
    const unasked = isStopped() ? undefined : await answerUnasked(request)
    const answer: RequestPermissionResponse = isStopped()
      ? { outcome: { outcome: 'cancelled' } }
      : (unasked ?? (await requests.permission(request, withdrawn, mapper.itemOf(toolCallId))))
    const isUsersAnswer = !isHostEnding() && !withdrawn?.aborted
    if (isUsersAnswer && !isAllowed(request, answer)) mapper.refuse(toolCallId)
    return answer
  }

  elicitation(
    request: CreateElicitationRequest,
    withdrawn?: AbortSignal,
  ): Promise<CreateElicitationResponse> {
    const { requests, onAsk, isStopped } = this.#parts
    onAsk()
    if (isStopped()) return Promise.resolve({ action: 'cancel' })
    return this.#track(requests.elicitation(request, withdrawn))
  }

  #track<T>(answer: Promise<T>): Promise<T> {
    const heard = answer.then(
      () => wait(ANSWER_WAY_MS),
      () => undefined,
    )
    this.#open.add(heard)
    void heard.then(() => this.#open.delete(heard))
    return answer
  }
}
