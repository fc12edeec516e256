import { isSameData } from '../../renderer/contracts/helpers/isSameData.ts'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ThreadPermissions } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { AgentSession } from '../agents/agentSession.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import { errorItem } from '../agents/updateMapper.ts'

/** What the agent works on: a message, or something of its own, such as a goal, which may take all night. */
type Work = 'message' | 'own'

/**
 * The notices in a thread that an agent still works with earlier permissions than the composer shows. Only a
 * message applies new permissions, and the agent may work for hours until it gets one.
 */
export class PermissionNotices {
  readonly #threadId: string
  readonly #definition: AgentDefinition
  readonly #record: (events: RuntimeEvent[]) => void
  #shown: RuntimeEvent[] = []
  /** What the agent has received with its latest message. */
  #permissions: ThreadPermissions | undefined
  #mode: string | undefined

  constructor(threadId: string, definition: AgentDefinition, record: (events: RuntimeEvent[]) => void) {
    this.#threadId = threadId
    this.#definition = definition
    this.#record = record
  }

  /** The agent has been set up, but has had no message yet. */
  start(agent: AgentSession): void {
    this.#mode = modeOf(agent)
  }

  /** A message brings the agent the current permissions. `late`: agents that work for it, and don't get them. */
  apply(agent: AgentSession, permissions: ThreadPermissions, late: readonly string[], work: Work) {
    this.#mode = modeOf(agent)
    this.#permissions = permissions
    this.#record(this.hide())
    this.#show(late, work)
  }

  /** The user has changed the permissions while the agent works. */
  change(permissions: ThreadPermissions, late: readonly string[], work: Work): void {
    this.#record(this.hide())
    // If the user has returned to the permissions that the agent still has, don't warn about this agent.
    // Agents that work for it may need a warning all the same, because they may have started in between,
    // with other permissions.
    const isBack = this.#permissions && isSameData(permissions, this.#permissions)
    this.#show([...(isBack ? [] : this.#self), ...late], work)
  }

  /** The agent works on by itself, perhaps all night, and may do so with a mode that the user has changed. */
  goOn(agent: AgentSession | undefined): void {
    const isLate = agent && modeOf(agent) !== this.#mode
    if (isLate && this.#definition.keepsGoals && this.#shown.length === 0) this.#show(this.#self, 'own')
  }

  /** Returns events that hide the notices. Clients hide items with an empty message. */
  hide(): RuntimeEvent[] {
    return this.#shown
      .splice(0)
      .flatMap((event) => (event.type === 'item.completed' ? { ...event, payload: { message: '' } } : []))
  }

  get #self(): string[] {
    const { permitsByTurn, label } = this.#definition
    return permitsByTurn ? [label] : []
  }

  #show(labels: readonly string[], work: Work): void {
    for (const label of new Set(labels)) {
      const message =
        work === 'own'
          ? `${label} keeps the earlier permissions until your next message. Stop it if you don't want that.`
          : `${label} keeps the earlier permissions until it has finished. Stop it if you don't want that.`
      const notice = errorItem(this.#threadId, { message, severity: 'warning' })
      this.#record(notice)
      this.#shown.push(...notice)
    }
  }
}

const modeOf = ({ choices }: AgentSession) => choices.find(({ role }) => role === 'mode')?.current
