import type { ContentBlock } from '@agentclientprotocol/sdk/unstable'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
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
  /** A task that was given to this selection as wished has been done. */
  learn(selection: AgentSelection, wish: Wish): void
}

/** For those without a role; a role has its own limit. */
const MAX_HELPERS_AT_ONCE = 4
const DESCRIPTION_LENGTH = 80

/** Whether a thread's agent is started with the tools to hand work on. */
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

/** The work that one thread's agent has handed to others. What it throws is meant for that agent. */
export class Delegation {
  readonly #lead: Lead
  readonly #runs = new Map<string, CrossagentRun>()
  /** Runs whose end the lead has not heard of. */
  readonly #owed = new Set<CrossagentRun>()
  readonly #closing = new AbortController()
  readonly closed = this.#closing.signal
  #waiting = new AbortController()
  /** Runs for which the next wait is none: the lead has yet to read what its user said. */
  readonly #unawaited = new Set<CrossagentRun>()
  #briefedOn = ''

  constructor(lead: Lead) {
    this.#lead = lead
  }

  get isBusy(): boolean {
    return this.#running().length > 0
  }

  /** Goes before a message to the lead: who its crew is, whenever that is news. */
  takeBriefing(): ContentBlock[] {
    const crew = this.#crew
    const signature = crewBindingSignature(crew)
    if (signature === this.#briefedOn) return []
    this.#briefedOn = signature
    return [background(leadBriefing(crew))]
  }

  /** The message that it went with has reached nobody. */
  forgetBriefing(): void {
    this.#briefedOn = ''
  }

  /** Whether some run's result is still to come for a lead that stopped without waiting. */
  get isOwed(): boolean {
    return this.#owed.size > 0
  }

  /** The next results that such a lead has not seen. None when something else came sooner. */
  async takeLateResults(sooner: Promise<void>): Promise<ContentBlock[]> {
    await Promise.race([sooner, ...[...this.#owed].map(({ ended }) => ended)])
    const results = this.takeResults()
    return results ? [background(results)] : []
  }

  /** The same without a wait. */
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
    const route = routeTask(wish, this.#crew, this.#helpers(), lead.settings.read())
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
   * The lead was told something by its user, and reads that only once its tool has answered. It may have called that already,
   * though the call has yet to come here.
   */
  endWaits(): void {
    this.#waiting.abort()
    this.#waiting = new AbortController()
    for (const run of this.#running()) this.#unawaited.add(run)
  }

  /** The lead has read it. */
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

  /** The user stops one run. Its lead hears of that as of any other end. */
  async cancelById(runId: string): Promise<void> {
    await this.#running()
      .find(({ id }) => id === runId)
      ?.cancel()
  }

  /**
   * The user has allowed or forbidden the thread something, which holds for those who work for it, too. Answers the names of
   * the agents that go on as before until they are done.
   */
  permit(): string[] {
    return this.#running().flatMap((run) => run.permit() ?? [])
  }

  /** The lead was stopped or has failed: nobody waits for results any more. */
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
