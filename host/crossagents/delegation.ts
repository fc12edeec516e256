import type { ContentBlock } from '@agentclientprotocol/sdk/unstable'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { readerOf } from '../../renderer/contracts/records/agents/agentsAllowedToRead.ts'
import {
  crewBindingFromConfig,
  crewBindingSignature,
} from '../../renderer/contracts/records/agents/crewBinding.ts'
import type { AgentSelection, ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import { isAttached } from '../agentTools/isAttached.ts'
import type { SettingsStore } from '../settings/settingsStore.ts'
import { lateResults, leadBriefing } from './briefings.ts'
import { CrossagentRun, type RunPlace, type RunReport } from './crossagentRun.ts'
import { helperAgents, routeTask, type Wish } from './routing.ts'
import { runRights } from './runRights.ts'

type Lead = RunPlace & {
  agentKind: string
  settings: SettingsStore
  config(): ThreadConfig
  /**
   * Called when a task was completed. `selection` is the agent and model that the task was first given to,
   * and `wish` what the lead agent had asked for.
   */
  learn(selection: AgentSelection, wish: Wish): void
}

/**
 * How many helper agents may work at once, except those with a role in the user's crew. Each role has its own
 * limit.
 */
const MAX_HELPERS_AT_ONCE = 4
const DESCRIPTION_LENGTH = 80

/** Whether a thread's agent is started with the tools to delegate work. */
export function getsCrossagents(
  config: Pick<ThreadConfig, 'crew' | 'crossagentMcp'>,
  settings: SharedSettings,
): boolean {
  return isAttached(
    'crossagents',
    crewBindingFromConfig(config) !== undefined || config.crossagentMcp,
    settings,
  )
}

/** The work that a thread's agent, the lead, has delegated to others. Error messages are for the lead. */
export class Delegation {
  readonly #lead: Lead
  readonly #runs = new Map<string, CrossagentRun>()
  /** Delegated tasks whose result the lead agent hasn't received yet. */
  readonly #owed = new Set<CrossagentRun>()
  readonly #closing = new AbortController()
  readonly closed = this.#closing.signal
  #waiting = new AbortController()
  /**
   * Running tasks for which the lead agent's next `wait` returns at once, because the agent can only read the
   * user's new message after that.
   */
  readonly #unawaited = new Set<CrossagentRun>()
  #briefedOn = ''

  constructor(lead: Lead) {
    this.#lead = lead
  }

  get isBusy(): boolean {
    return this.#running().length > 0
  }

  /**
   * Returns what the lead agent has to know about its crew, if that has changed. Send it before the next
   * message.
   */
  takeBriefing(): ContentBlock[] {
    const crew = this.#crew
    const signature = crewBindingSignature(crew)
    if (signature === this.#briefedOn) return []
    this.#briefedOn = signature
    return [background(leadBriefing(crew))]
  }

  /**
   * Call when the message with the briefing from `takeBriefing` didn't reach the lead agent's model, so that
   * the briefing is sent again.
   */
  forgetBriefing(): void {
    this.#briefedOn = ''
  }

  /** Whether the lead agent hasn't received the result of some task yet. */
  get hasUndeliveredResults(): boolean {
    return this.#owed.size > 0
  }

  /** Waits for results that the lead agent hasn't received yet. Stops waiting when `sooner` resolves. */
  async takeLateResults(sooner: Promise<void>): Promise<ContentBlock[]> {
    await Promise.race([sooner, ...[...this.#owed].map(({ ended }) => ended)])
    const results = this.takeResults()
    return results ? [background(results)] : []
  }

  /** Returns the available results that the lead agent hasn't received yet. */
  takeResults(): string | undefined {
    const reports = [...this.#owed].filter(({ isRunning }) => !isRunning).map((run) => this.#tell(run))
    return reports.length > 0 ? lateResults(reports) : undefined
  }

  offers() {
    const crew = this.#crew
    const roles = crew?.roles.map(({ label, brief, noEdits, parallel = 1 }) => ({
      role: label,
      brief,
      noEdits,
      parallel,
    }))
    const others = crew?.policy === 'crew-only' ? [] : this.#helpers()
    return { roles: roles ?? [], agents: others.map(({ kind, label }) => ({ agent: kind, label })) }
  }

  describeAgent(agent: string) {
    const found = this.#helpers().find(({ kind }) => kind === agent)
    if (!found) throw new Error('No such agent can take work. See list_agents.')
    return {
      agent,
      label: found.label,
      models: found.capabilities.models,
      efforts: found.capabilities.efforts,
    }
  }

  spawn({ prompt, description, ...wish }: Wish & { prompt: string; description?: string }): RunReport {
    this.closed.throwIfAborted()
    const lead = this.#lead
    const reader = readerOf({ agentKind: lead.agentKind, config: lead.config() })
    const route = routeTask(wish, this.#crew, lead.agents.report().windows, lead.settings.read(), reader)
    const { role } = route
    const limit = role ? (role.parallel ?? 1) : MAX_HELPERS_AT_ONCE
    if (this.#running().filter((run) => run.role?.id === role?.id).length >= limit)
      throw new Error(
        `${role?.label ?? 'Helpers'} can work on ${limit} at once. Wait for a run to end first.`,
      )
    const statusOf = (agentKind: string) =>
      lead.agents.report().windows.find(({ kind }) => kind === agentKind)
    const name = `run-${this.#runs.size + 1}`
    const run = new CrossagentRun(lead, {
      ...route,
      name,
      prompt,
      description: (description?.trim() || prompt.trim()).split('\n')[0]!.slice(0, DESCRIPTION_LENGTH),
      rightsOf: (kind) =>
        runRights(lead.config(), statusOf(lead.agentKind), statusOf(kind), role?.noEdits === true),
    })
    this.#runs.set(name, run)
    this.#owed.add(run)
    const [selection] = route.selections
    ignoreFailure(
      run.ended.then(() => selection && run.report.status === 'completed' && lead.learn(selection, wish)),
    )
    return run.report
  }

  async wait(name: string, until: AbortSignal): Promise<RunReport> {
    const run = this.#require(name)
    if (this.#unawaited.delete(run)) return this.#tell(run)
    const cut = AbortSignal.any([until, this.#waiting.signal])
    await Promise.race([run.ended, new Promise((resolve) => cut.addEventListener('abort', resolve))])
    return this.#tell(run)
  }

  /**
   * Makes the lead agent's `wait` calls return, because the agent only reads the user's message after its
   * tool call has ended. The next `wait` for each task also returns at once, since the agent may make that
   * call before it can read the message.
   */
  endWaits(): void {
    this.#waiting.abort()
    this.#waiting = new AbortController()
    for (const run of this.#running()) this.#unawaited.add(run)
  }

  /**
   * Call when the lead agent has read the user's message. From then on, its `wait` calls wait for tasks
   * again.
   */
  allowWaits(): void {
    this.#unawaited.clear()
  }

  status(name: string): RunReport {
    return this.#tell(this.#require(name))
  }

  list(): RunReport[] {
    return [...this.#runs.values()].map(({ report }) => ({ ...report, result: undefined }))
  }

  async steer(name: string, message: string): Promise<RunReport> {
    await this.#require(name).steer(message)
    return this.status(name)
  }

  async cancel(name: string): Promise<RunReport> {
    await this.#require(name).cancel()
    return this.status(name)
  }

  /** Cancels a delegated task for the user. The lead agent gets this as the task's result. */
  async cancelById(runId: string): Promise<void> {
    await this.#running()
      .find(({ id }) => id === runId)
      ?.cancel()
  }

  /**
   * Applies the thread's new permissions to its running helpers. Returns the names of the agents that keep
   * the earlier ones until they are done.
   */
  applyPermissions(): string[] {
    return this.#running().flatMap((run) => run.applyPermissions() ?? [])
  }

  /** Cancels all delegated tasks. Call when nobody needs their results any more. */
  async cancelAll(): Promise<void> {
    this.#owed.clear()
    await Promise.all(this.#running().map((run) => run.cancel()))
  }

  close(): Promise<void> {
    this.#closing.abort()
    return this.cancelAll()
  }

  get #crew() {
    return crewBindingFromConfig(this.#lead.config())
  }

  #helpers() {
    return helperAgents(this.#lead.agents.report().windows, this.#lead.settings.read())
  }

  #running(): CrossagentRun[] {
    return [...this.#runs.values()].filter(({ isRunning }) => isRunning)
  }

  #tell(run: CrossagentRun): RunReport {
    if (!run.isRunning) this.#owed.delete(run)
    return run.report
  }

  #require(name: string): CrossagentRun {
    const run = this.#runs.get(name)
    if (run) return run
    throw new Error(
      'There is no such run. Those from before you were last started have ended. See list_runs.',
    )
  }
}

const background = (text: string): ContentBlock => ({ type: 'text', text, _meta: { background: true } })
