import type { AgentStatus } from '../../renderer/contracts/records/agents/agentStatus.ts'
import type { AgentStatusReport } from '../../renderer/contracts/records/agents/agentStatusReport.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { withRegistryAgents } from './acpRegistry/registryAgents.ts'
import { agentErrorMessage } from './agentErrorMessage.ts'
import { AGENTS, type AgentDefinition } from './agentTable.ts'
import { learnCapabilities, learnCommands } from './capabilities.ts'
import { readOpencodeAccounts } from './own/opencodeAccounts.ts'
import { practiceAgent } from './practiceAgent.ts'
import {
  absentAgent,
  agentWithoutAdapter,
  describeAgent,
  probeAgent,
  type SessionFacts,
} from './probeAgent.ts'
import {
  accountOf,
  hasSecrets,
  locateSetUp,
  offerAgent,
  setUpAgent,
  withProfiles,
} from './setup/setUpAgent.ts'
import { hasStoredKey } from './signInMethods.ts'
import { removeTaskFolders } from './taskFolders.ts'

/** Which agents this machine has, and what each of them can do. */
export type AgentRegistry = {
  /**
   * Returns how to run an agent with the user's settings, for a thread with this config.
   * Undefined if the agent can't run now.
   */
  find(kind: string, config?: Partial<ThreadConfig>): AgentDefinition | undefined
  /**
   * Whether this host supports the agent, installed or not. False for a profile that was removed or switched
   * off.
   */
  isKnown(kind: string): boolean
  /** Whether the agent's program is installed, but not the adapter that the host needs for it. */
  lacksAdapter(kind: string): boolean
  /** Returns why `find` has found nothing, as a message for the user. */
  whyMissing(kind: string): string
  /** Like `find`, but throws the message of `whyMissing` instead of returning undefined. */
  require(kind: string, config?: Partial<ThreadConfig>): AgentDefinition
  /** Like `require`, for running the agent's own interface in a terminal, which needs no adapter. */
  requireForTerminal(kind: string): AgentDefinition
  /** Whether a program was added, removed or changed since the last refresh. */
  isOutdated(): boolean
  report(): AgentStatusReport
  /**
   * Looks for new agents, and probes new and changed ones: starts each for a moment, and reads what it
   * offers. With `kinds`, probes only these agents, but even if they haven't changed.
   */
  refresh(kinds?: readonly string[] | 'all'): Promise<void>
  /**
   * Updates the agent's status with what a thread's session reports, which is more than the host learns from
   * a short test start. Some of it only applies to the project in this folder.
   */
  noteSession(kind: string, session: SessionFacts, folder: string): void
  noteSignIn(kind: string, state: 'authenticated' | 'missing'): void
  /** Shows in every window that an agent is being installed, and whether that has failed. */
  whileInstalling<T>(kind: string, install: () => Promise<T>): Promise<T>
  /** Call when the user has signed in to any agent, or out of one. */
  noteOtherAccount(): void
  /** Stops all probes, because the store is about to close. */
  close(): Promise<void>
}

/** The part of the registry that running threads use. */
export type ThreadAgents = Pick<
  AgentRegistry,
  'find' | 'isKnown' | 'whyMissing' | 'require' | 'report' | 'noteSession' | 'noteSignIn'
>

/** An agent's last status. `program` identifies the program and the account that it is about. */
type Known = { program: string; status: AgentStatus; silence?: Silence }

/**
 * Whether an installation is running, or why the last one has failed. This isn't stored, because
 * installations end with the host.
 */
type Installation = Pick<AgentStatus, 'isInstalling' | 'installFailure'>

/** How many probes in a row the agent didn't answer, and the time of the last one. */
type Silence = { times: number; at: number }

const KNOWN_AGENTS = 'agents'
const LONGEST_REASON = 1000
const DAY_MS = 24 * 60 * 60_000

export function createAgentRegistry(host: HostContext): AgentRegistry {
  const { store, events, log } = host
  removeTaskFolders(host)
  const agents = [...AGENTS, practiceAgent()]
  const definitions = () => withProfiles(host, withRegistryAgents(host, agents))
  const known = new Map(Object.entries(readHostValue<Record<string, Known>>(store, KNOWN_AGENTS) ?? {}))
  const installations = new Map<string, Installation>()
  let updatedAt = Date.now()
  let refreshes = 0
  let signIns = 0
  let lastLook = Promise.resolve()
  const doubtedAt = new Map<string, number>()
  const closing = new AbortController()
  const { signal } = closing

  const definitionOf = (kind: string) => definitions().find((definition) => definition.kind === kind)

  const statusOf = (definition: AgentDefinition): AgentStatus => ({
    ...offerAgent(host, definition, known.get(definition.kind)?.status ?? absentAgent(definition)),
    ...installations.get(programOf(definition)),
  })
  const statuses = () => definitions().map(statusOf)

  function publish(definition: AgentDefinition): void {
    updatedAt = Date.now()
    const { kind: agentKind } = definition
    events.publish({ type: 'agent-status-updated', agentKind, status: statusOf(definition) })
  }

  function noteInstallation(kind: string, installation: Installation): void {
    installations.set(kind, installation)
    if (signal.aborted) return
    for (const definition of definitions()) if (programOf(definition) === kind) publish(definition)
  }

  function save(kind: string, program: string, status: AgentStatus, silence?: Silence): void {
    const definition = definitionOf(kind)
    if (signal.aborted || !definition) return
    const found = { program, status, ...(silence && { silence }) }
    if (JSON.stringify(known.get(kind)) === JSON.stringify(found)) return
    known.set(kind, found)
    writeHostValue(store, KNOWN_AGENTS, Object.fromEntries(known))
    publish(definition)
  }

  async function look(definition: AgentDefinition, isForced: boolean): Promise<void> {
    const located = locateSetUp(host, definition)
    const { mark } = located
    if (located.state === 'absent') return save(definition.kind, mark, absentAgent(definition))
    if (located.state === 'needs-adapter')
      return save(definition.kind, mark, agentWithoutAdapter(located.runnable, located.program))
    const before = known.get(definition.kind)
    // Keep the earlier status if the agent's keys can't be read. Without them, it would report another
    // account, or none.
    if (before && hasAnswered(before.status) && lacksSecrets(definition))
      return save(definition.kind, mark, before.status)
    const isSame = before?.program === mark
    // Always probe an agent that is signed out: the user may have signed in elsewhere, or its service may have
    // refused the key only once.
    const isSettled = before && hasAnswered(before.status) && before.status.authState !== 'missing'
    if (isSame && !isForced && (isSettled || isLeftAlone(before))) return
    try {
      const status = await probeAgent(located.runnable, host, signal)
      const isSameAccount = before?.program.endsWith(accountOf(located.runnable))
      if (status.authState === 'unknown' && isSameAccount && provesSignIn(before!.status))
        status.authState = 'authenticated'
      const { slashCommands } = before?.status.capabilities ?? {}
      status.capabilities.slashCommands = learnCommands(slashCommands, status.capabilities.slashCommands)
      const accounts = await readOpencodeAccounts(definition.kind)
      if (accounts) status.providerMetadata = accounts
      save(definition.kind, mark, status)
    } catch (error) {
      if (signal.aborted) return
      const reason = agentErrorMessage(error)
      // If the agent has ended, the reason also has its last output, which may contain secrets. The output
      // begins on the second line, so log only the first.
      log('agents', `${definition.label} could not be asked: ${reason?.split('\n')[0]}`)
      // Keep the earlier status. The agent may just have been too slow, and can still do what it could
      // before.
      if (isSame && hasAnswered(before.status)) return
      const status = {
        ...absentAgent(definition),
        installed: true,
        executablePath: located.runnable.command,
        ...(reason && { startFailure: reason.slice(0, LONGEST_REASON) }),
      }
      const earlier = isSame ? (before.silence?.times ?? 0) : 0
      save(definition.kind, mark, status, { times: earlier + 1, at: Date.now() })
    }
  }

  async function lookForAll(kinds: readonly string[] | 'all' | undefined): Promise<void> {
    // Agents that didn't answer the last time may take another minute, so probe them last.
    const all = definitions().toSorted((a, b) => Number(isSilent(a.kind)) - Number(isSilent(b.kind)))
    // Forget removed agents. If one with the same name is added later, it may use another account.
    for (const kind of known.keys()) if (!all.some((each) => each.kind === kind)) known.delete(kind)
    for (const definition of all) {
      const isNamed = (kind = '') => kinds === 'all' || kinds?.includes(kind) === true
      // A profile uses the program of its agent, so a request to probe the agent includes its profiles.
      const isMeant = !kinds || isNamed(definition.kind) || isNamed(definition.profile?.driver)
      if (!isMeant || signal.aborted) continue
      // One probe at a time, because agents take a while and much memory to start. A probe of a single agent,
      // such as after a sign-in, is next in line, and doesn't wait for all others.
      const lookNow = () => look(definition, isNamed(definition.kind))
      lastLook = lastLook.then(lookNow, lookNow)
      await lastLook
    }
  }

  /**
   * Probes an agent if a session didn't offer all of its known models. Either the project's settings hide the
   * missing models, or the agent no longer has them, and clients must stop offering them. Only a probe can
   * tell which is the case, and one a day is enough.
   */
  function lookWhereModelsLack({ kind, capabilities: { models } }: AgentStatus, before: AgentStatus): void {
    const isWhole = before.capabilities.models.every(({ id }) => models.some((model) => model.id === id))
    if (isWhole || Date.now() - (doubtedAt.get(kind) ?? 0) < DAY_MS) return
    doubtedAt.set(kind, Date.now())
    lookForAll([kind]).catch((error: unknown) => log('agents', String(error)))
  }

  function isSilent(kind: string): boolean {
    const status = known.get(kind)?.status
    return status?.installed === true && !hasAnswered(status)
  }

  function locate(kind: string, config?: Partial<ThreadConfig>) {
    const definition = definitionOf(kind)
    return definition && locateSetUp(host, definition, config)
  }

  function find(kind: string, config?: Partial<ThreadConfig>): AgentDefinition | undefined {
    const located = locate(kind, config)
    return located?.state === 'ready' ? ifSecretsReadable(located.runnable) : undefined
  }

  const ifSecretsReadable = (definition: AgentDefinition) =>
    lacksSecrets(definition) ? undefined : { ...definition, signIns }

  /**
   * Whether the agent's secrets can't be read. Without them, it would use another account, or ask for
   * a sign-in that the user already has.
   */
  function lacksSecrets(definition: AgentDefinition): boolean {
    if (host.secrets.isReadable()) return false
    const status = known.get(definition.kind)?.status
    return hasSecrets(host, definition) || (status !== undefined && hasStoredKey(status))
  }

  function whyMissing(kind: string): string {
    const definition = definitionOf(kind)
    const label = definition?.label ?? kind
    if (!definition && AGENTS.some((agent) => kind.startsWith(`${agent.kind}:`)))
      return 'The profile of this agent was removed or is turned off. Choose another agent to continue.'
    if (definition && !setUpAgent(host, definition))
      return `The settings of ${label} can't be read. Set the profile up again.`
    const located = locate(kind)
    if (located && located.state !== 'absent' && lacksSecrets(located.runnable)) {
      try {
        host.secrets.requireReadable()
      } catch (error) {
        if (error instanceof HostError) return error.message
      }
    }
    return located?.state === 'needs-adapter'
      ? `${label} needs its adapter. Install it, then try again.`
      : `${label} is not installed on this machine.`
  }

  function refuseMissing(kind: string): never {
    throw new HostError(422, 'agent_not_installed', whyMissing(kind))
  }

  return {
    find,
    isKnown: (kind) => definitionOf(kind) !== undefined,
    lacksAdapter: (kind) => locate(kind)?.state === 'needs-adapter',
    whyMissing,
    require: (kind, config) => find(kind, config) ?? refuseMissing(kind),
    requireForTerminal(kind) {
      const located = locate(kind)
      const definition =
        located && located.state !== 'absent' ? ifSecretsReadable(located.runnable) : undefined
      return definition ?? refuseMissing(kind)
    },
    isOutdated: () =>
      definitions().some(({ kind }) => locate(kind)?.mark !== (known.get(kind)?.program ?? '')),
    report: () => ({
      windows: statuses(),
      wsl: [],
      detecting: refreshes > 0,
      updatedAt,
    }),
    async refresh(kinds) {
      refreshes += 1
      try {
        await lookForAll(kinds)
      } finally {
        refreshes -= 1
        if (refreshes === 0) {
          updatedAt = Date.now()
          if (!signal.aborted) events.publish({ type: 'windows-agent-statuses', statuses: statuses() })
        }
      }
    },
    noteSession(kind, session, folder) {
      const located = locate(kind)
      if (located?.state !== 'ready') return
      const { runnable: definition, mark } = located
      const status = describeAgent(definition, session)
      const { program = mark, status: before } = known.get(definition.kind) ?? {}
      // Ignore the session if the agent's program has changed since its last probe, because the session may
      // still run the old version.
      if (program !== mark && before?.acpSessionEstablished) return
      if (before) {
        lookWhereModelsLack(status, before)
        status.capabilities = learnCapabilities(before.capabilities, status.capabilities, session, folder)
        if (status.authState === 'unknown') status.authState = before.authState
        if (before.providerMetadata) status.providerMetadata = before.providerMetadata
      }
      save(definition.kind, mark, status)
    },
    async close() {
      closing.abort()
      // Ignore the error, because the caller of `refresh` gets it.
      await lastLook.catch(() => undefined)
    },
    async whileInstalling(kind, install) {
      const installation = { isInstalling: true }
      // If another installation of the same agent has begun in the meantime, only that one reports its
      // result.
      const end = (outcome: Installation) =>
        installations.get(kind) === installation && noteInstallation(kind, outcome)
      noteInstallation(kind, installation)
      try {
        const result = await install()
        end({})
        return result
      } catch (error) {
        end({ installFailure: agentErrorMessage(error)?.slice(0, LONGEST_REASON) })
        throw error
      }
    },
    noteOtherAccount: () => void (signIns += 1),
    noteSignIn(kind, authState) {
      const before = known.get(kind)
      if (before) save(before.status.kind, before.program, { ...before.status, authState })
    },
  }
}

/** Profiles share the program of their agent. */
const programOf = ({ kind, profile }: AgentDefinition) => profile?.driver ?? kind

/**
 * Whether the status comes from the agent itself. If not, for instance because a probe failed without a
 * network, the next refresh probes it again.
 */
const hasAnswered = ({ acpSessionEstablished }: AgentStatus) => acpSessionEstablished !== undefined

/**
 * Whether to skip an agent that doesn't answer. Each attempt to probe it takes a minute and a process, so
 * after two failures the host only tries once a day.
 */
const isLeftAlone = ({ silence }: Known) =>
  silence !== undefined && silence.times > 1 && Date.now() - silence.at < DAY_MS

/**
 * Whether an agent's earlier status proves that the user is signed in now, which most agents don't report. It
 * does if the user was signed in then, or if the agent refused to open a session without a sign-in: it has
 * opened one now.
 */
function provesSignIn({ authState, acpSessionEstablished }: AgentStatus): boolean {
  return authState === 'authenticated' || (authState === 'missing' && acpSessionEstablished === false)
}
