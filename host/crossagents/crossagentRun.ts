import { randomUUID } from 'node:crypto'
import type {
  ContentBlock,
  RequestPermissionRequest,
  RequestPermissionResponse,
  StopReason,
} from '@agentclientprotocol/sdk/unstable'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { AgentSelection, CrewRole } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { agentErrorMessage } from '../agents/agentErrorMessage.ts'
import type { ThreadAgents } from '../agents/agentRegistry.ts'
import { isSignInMissing, startAgentSession, type AgentSession } from '../agents/agentSession.ts'
import { createUpdateMapper } from '../agents/updateMapper.ts'
import type { UsageLog } from '../agents/usage/usageLog.ts'
import type { OfferedMcpServers } from '../mcp/offerServers.ts'
import { isAllowed, type OpenRequests } from '../threads/openRequests.ts'
import { trustedPlace } from '../trust/trustedPlace.ts'
import { memberBriefing } from './briefings.ts'
import type { Route } from './routing.ts'
import { decideByRights, type RunRights } from './runRights.ts'

/** What a run (a delegated task) needs from the thread whose agent has delegated it. */
export type RunPlace = {
  threadId: string
  /** Returns the folder in which the thread's agent works now. The agent may move to another one. */
  cwd(): string
  userMcpServers: OfferedMcpServers
  appVersion: string
  agents: ThreadAgents
  usage: UsageLog
  requests: OpenRequests
  report(events: RuntimeEvent[]): void
}

export type RunTask = Route & {
  /** The short name by which the delegating agent refers to this task. */
  name: string
  prompt: string
  description: string
  rightsOf(agentKind: string): RunRights
}

type RunStatus = 'running' | 'completed' | 'failed' | 'cancelled'
export type RunReport = {
  run_id: string
  role?: string
  description: string
  status: RunStatus
  result?: string
}

/**
 * The delegating agent only gets the end of a longer answer, because delegation is meant to save its context.
 */
const MAX_RESULT_LENGTH = 30_000

/** A task that was delegated to another agent. The thread shows the agent's steps below the task. */
export class CrossagentRun {
  readonly id = randomUUID()
  /** Resolves when the task has ended, for whatever reason. Never rejects. */
  readonly ended: Promise<void>
  readonly #place: RunPlace
  readonly #task: RunTask
  readonly #itemId = `sub:${this.id}`
  readonly #mapper
  readonly #stopping = new AbortController()
  readonly #messages: string[] = []
  readonly #callKinds = new Map<string, string>()
  #session: AgentSession | undefined
  #takeRights: (() => Promise<void>) | undefined
  /**
   * The permissions with which the agent's turn began. Only set for agents that can't apply new permissions
   * before their next turn.
   */
  #held: { approvalPolicy: string | undefined; label: string; rights(): RunRights } | undefined
  #status: RunStatus = 'running'
  #answer = { itemId: '', text: '' }
  /**
   * The items that show what the agent has said and done. If there are none, a failed task can be given to
   * another agent. Some agents report a failure as if it were their answer and then withdraw it, which
   * removes it from this set.
   */
  readonly #told = new Set<string>()
  /** Whether the agent's last request for a permission was refused. */
  #wasRefused = false
  /**
   * Whether the agent has given its answer. The run takes no more messages then, though the agent's process
   * may still be ending.
   */
  #hasAnswered = false

  constructor(place: RunPlace, task: RunTask) {
    this.#place = place
    this.#task = task
    this.#mapper = createUpdateMapper(place.threadId)
    const { role, description, prompt } = task
    const payload = {
      name: 'Agent',
      title: description,
      args: { description, prompt },
      isCrossagent: true,
      ...(role && { isCrew: true, subAgentType: role.label }),
      status: 'running',
    }
    place.report([{ type: 'item.started', ...this.#row, itemType: 'tool_call', payload }])
    this.ended = this.#work().then(
      () => this.#finish('completed', this.#answer.text),
      (error: unknown) =>
        this.#finish('failed', agentErrorMessage(error) ?? 'The agent failed without saying why.'),
    )
  }

  get role(): CrewRole | undefined {
    return this.#task.role
  }

  get isRunning(): boolean {
    return this.#status === 'running'
  }

  get report(): RunReport {
    const { name, role, description } = this.#task
    const result = this.isRunning ? undefined : this.#answer.text
    return { run_id: name, role: role?.label, description, status: this.#status, result }
  }

  /** Sends a message to the agent. An agent that takes no messages during its turn gets it afterwards. */
  async steer(message: string): Promise<void> {
    const isTaken = await this.#session?.steer([text(message)]).catch(() => false)
    if (!this.isRunning || this.#hasAnswered)
      throw new Error('This run has ended. Start another with spawn_agent.')
    if (!isTaken) this.#messages.push(message)
  }

  /** Applies the thread's new permissions. Returns the agent's name if the agent can't use them yet. */
  applyPermissions(): string | undefined {
    if (this.#takeRights) ignoreFailure(this.#takeRights())
    const held = this.#held
    return held && held.rights().approvalPolicy !== held.approvalPolicy ? held.label : undefined
  }

  /** Ends the agent's process, and everything that it runs. */
  cancel(): Promise<void> {
    this.#stopping.abort()
    return this.ended
  }

  get #row() {
    return { threadId: this.#place.threadId, itemId: this.#itemId }
  }

  async #work(): Promise<void> {
    const { selections, retriesAnyFailure } = this.#task
    for (const selection of selections) {
      try {
        return await this.#attempt(selection)
      } catch (error) {
        const isSignedOut = error instanceof Error && isSignInMissing(error.cause)
        const told = agentErrorMessage(error)
        const failure = { kind: 'failed' as const, message: told ?? '', told, isSignedOut }
        this.#show(this.#mapper.endTurn(this.#stopping.signal.aborted ? { kind: 'cancelled' } : failure))
        // If this agent has already done a part of the task, don't start the task again with another agent,
        // unless the user wants that.
        const mayRetry = !this.#stopping.signal.aborted && (retriesAnyFailure || this.#told.size === 0)
        if (!mayRetry || selection === selections.at(-1)) throw error
      }
    }
  }

  async #attempt({ agentKind, ...choice }: AgentSelection): Promise<void> {
    const { threadId, cwd, userMcpServers, appVersion, agents, usage, requests } = this.#place
    const { role, prompt } = this.#task
    const definition = agents.require(agentKind, choice)
    const rights = () => this.#task.rightsOf(agentKind)
    const over = new AbortController()
    const signal = AbortSignal.any([this.#stopping.signal, over.signal])
    const asker = { name: role?.label ?? definition.label, signal }
    const payload = { name: definition.label, progress: { model: choice.model, effort: choice.effort } }
    this.#place.report([{ type: 'item.updated', ...this.#row, payload }])
    const session = await startAgentSession({
      definition,
      cwd: await trustedPlace(cwd()),
      // Leave out the host's built-in MCP servers. With them, the agent could delegate its task in turn.
      mcpServers: [],
      userMcpServers,
      appVersion,
      signal,
      listener: {
        onUpdate: (update, subSessionId) => {
          if ('toolCallId' in update && 'kind' in update && update.kind)
            this.#callKinds.set(update.toolCallId, update.kind)
          this.#show(this.#mapper.map(update, subSessionId))
        },
        onOptionsChanged: () => undefined,
        onPermission: (request, withdrawn) => this.#permit(request, withdrawn, rights(), asker),
        onElicitation: (request, withdrawn) => requests.elicitation(request, withdrawn, asker),
        onCommandOutput: (id, output) => this.#show(this.#mapper.terminalOutput(id, output)),
      },
    })
    this.#session = session
    const takeRights = async () => {
      let approvalPolicy: string | undefined
      do {
        approvalPolicy = rights().approvalPolicy
        await session.configure({ ...choice, approvalPolicy })
      } while (approvalPolicy !== rights().approvalPolicy)
    }
    this.#takeRights = takeRights
    try {
      await takeRights()
      const briefing = { ...text(memberBriefing(role, rights().mayEdit)), _meta: { background: true } }
      let blocks = [briefing, text(prompt)]
      while (blocks.length > 0) {
        let reason: StopReason
        const { approvalPolicy } = rights()
        if (definition.permitsByTurn) this.#held = { approvalPolicy, label: definition.label, rights }
        try {
          reason = await session.prompt(blocks)
        } finally {
          const spender = {
            member: role ? `role:${role.id}` : 'helper',
            provider: agentKind,
            model: choice.model,
          }
          usage.recordTurn({ ...session.takeSpent(), ...spender, threadId, sessionId: session.id })
        }
        // Some agents end their turn when the user refuses a step. Give this as the reason, because the
        // delegating agent would otherwise start the same task again.
        if (reason === 'cancelled' && this.#wasRefused)
          throw new Error(`${definition.label} stopped: it was not allowed to take a step.`)
        if (reason !== 'end_turn')
          throw new Error(`${definition.label} stopped before it was done (${reason}).`)
        this.#show(this.#mapper.endTurn({ kind: 'completed' }))
        blocks = this.#messages.splice(0).map(text)
      }
      this.#hasAnswered = true
      // Show sub-agents that are still working as cancelled, because they end with the agent.
      this.#show(this.#mapper.endTurn({ kind: 'cancelled' }))
    } catch (error) {
      if (!isSignInMissing(error)) throw await session.explain(error)
      agents.noteSignIn(agentKind, 'missing')
      throw new Error(`${definition.label} needs the user to sign in.`, { cause: error })
    } finally {
      this.#session = undefined
      this.#takeRights = undefined
      this.#held = undefined
      await session.close()
      over.abort()
    }
  }

  async #permit(
    asked: RequestPermissionRequest,
    withdrawn: AbortSignal | undefined,
    rights: RunRights,
    asker: { name: string; signal: AbortSignal },
  ): Promise<RequestPermissionResponse> {
    const { toolCallId } = asked.toolCall
    this.#show(this.#mapper.mapQuestion(asked.toolCall, asked.sessionId))
    const request = { ...asked, toolCall: this.#mapper.withKnown(asked.toolCall) }
    const answer =
      decideByRights(rights, request, this.#callKinds.get(toolCallId)) ??
      (await this.#place.requests.permission(request, withdrawn, this.#mapper.itemOf(toolCallId), asker))
    this.#wasRefused = !withdrawn?.aborted && !isAllowed(request, answer)
    if (this.#wasRefused) this.#mapper.refuse(toolCallId)
    return answer
  }

  #show(events: RuntimeEvent[]): void {
    if (!this.isRunning) return
    const shown = events.flatMap((event): RuntimeEvent | [] => {
      // Leave out the context and cost of the agent that does the delegated task, because the thread only
      // shows those of its own agent.
      if (event.type === 'context.updated' || event.type === 'usage.spent') return []
      // If the agent withdraws its answer by replacing it with an empty text, the answer no longer counts as
      // work. This only applies to answers: a command without output still counts, because it has been run.
      if (
        event.type === 'content.delta' &&
        event.stream === 'assistant_text' &&
        event.replace &&
        !event.delta
      )
        this.#told.delete(event.itemId)
      if (event.type === 'content.delta' && event.itemId === this.#answer.itemId)
        this.#answer.text = event.replace ? event.delta : this.#answer.text + event.delta
      if (event.type !== 'item.started' || event.parentItemId) return event
      if (event.itemType !== 'error') this.#told.add(event.itemId)
      if (event.itemType === 'assistant_message') this.#answer = { itemId: event.itemId, text: '' }
      return { ...event, parentItemId: this.#itemId }
    })
    this.#place.report(shown)
  }

  #finish(outcome: 'completed' | 'failed', said: string): void {
    const isCancelled = outcome === 'failed' && this.#stopping.signal.aborted
    this.#status = isCancelled ? 'cancelled' : outcome
    const result = isCancelled ? 'The run was cancelled.' : said.slice(-MAX_RESULT_LENGTH)
    this.#answer.text = result
    const payload = {
      status: outcome === 'completed' ? 'success' : 'error',
      crossagentStatus: this.#status,
      result,
    }
    this.#place.report([{ type: 'item.completed', ...this.#row, payload }])
  }
}

const text = (value: string): ContentBlock => ({ type: 'text', text: value })
