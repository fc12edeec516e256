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

/** Which agents this machine has, and what each of them can do. */
export type AgentRegistry = {
  /** How to run an agent as the user has set it up, for a thread with this configuration. Nothing when it can't run now. */
  find(kind: string, config?: Partial<ThreadConfig>): AgentDefinition | undefined
  /** Whether there is such an agent for this host, installed or not. A profile that was removed is none any more. */
  isKnown(kind: string): boolean
  /** Whether the agent's program is there and only the adapter is missing that connects it. */
  lacksAdapter(kind: string): boolean
  /** Why `find` found nothing, for the user. */
  whyMissing(kind: string): string
  /** Like `find`, but refuses with that reason. */
  require(kind: string, config?: Partial<ThreadConfig>): AgentDefinition
  /** Whether a program came, went or changed since the last look. */
  isOutdated(): boolean
  report(): AgentStatusReport
  /** Looks for new agents. Those that have not changed are asked again only when they are named, or all are. */
  refresh(kinds?: readonly string[] | 'all'): Promise<void>
  /** A session tells more than a look from outside, some of it only of the project in this folder. */
  noteSession(kind: string, session: SessionFacts, folder: string): void
  noteSignIn(kind: string, state: 'authenticated' | 'missing'): void
  /** Tells every window that an agent is being installed, and afterwards what came of it. */
  whileInstalling<T>(kind: string, install: () => Promise<T>): Promise<T>
  /** Somebody has signed in or out, whichever agent it was. */
  noteOtherAccount(): void
  /** Stops looking: the store is about to close. */
  close(): Promise<void>
}

/** What was learned about an installed program, good until the program changes. */
type Known = { program: string; status: AgentStatus; silence?: Silence }

/** Nothing of it outlives the host, which ends its installations with it. */
type Installation = Pick<AgentStatus, 'isInstalling' | 'installFailure'>

/** How often in a row an agent gave no answer, and when the last time was. */
type Silence = { times: number; at: number }

const KNOWN_AGENTS = 'agents'
const LONGEST_REASON = 1000
const DAY_MS = 24 * 60 * 60_000

export function createAgentRegistry(host: HostContext): AgentRegistry {
  const { store, events, log, appVersion } = host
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
      return save(definition.kind, mark, agentWithoutAdapter(definition, located.program))
    const before = known.get(definition.kind)
    // Without its keys it would tell of another account, or of none.
    if (before && hasAnswered(before.status) && lacksSecrets(definition))
      return save(definition.kind, mark, before.status)
    const isSame = before?.program === mark
    if (isSame && !isForced && (hasAnswered(before.status) || isLeftAlone(before))) return
    try {
      const status = await probeAgent(located.runnable, appVersion, signal)
      const isSameAccount = before?.program.endsWith(accountOf(located.runnable))
      if (status.authState === 'unknown' && isSameAccount && provesSignIn(before!.status))
        status.authState = 'authenticated'
      const { slashCommands } = before?.status.capabilities ?? {}
      status.capabilities.slashCommands = learnCommands(slashCommands, status.capabilities.slashCommands)
      if (definition.kind === 'opencode') status.providerMetadata = await readOpencodeAccounts()
      save(definition.kind, mark, status)
    } catch (error) {
      if (signal.aborted) return
      const reason = agentErrorMessage(error)
      // The first line is ours; what the agent wrote itself may hold anything.
      log('agents', `${definition.label} could not be asked: ${reason?.split('\n')[0]}`)
      // An agent that was too slow this time can still do what it could before.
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
    // Those that gave no answer last time may take a minute to give none again.
    const all = definitions().toSorted((a, b) => Number(isSilent(a.kind)) - Number(isSilent(b.kind)))
    // What comes back under the same name later may be another account.
    for (const kind of known.keys()) if (!all.some((each) => each.kind === kind)) known.delete(kind)
    for (const definition of all) {
      const isNamed = (kind = '') => kinds === 'all' || kinds?.includes(kind) === true
      // Profiles share the program of their agent.
      const isMeant = !kinds || isNamed(definition.kind) || isNamed(definition.profile?.driver)
      if (!isMeant || signal.aborted) continue
      // One after the other: agents take a while and much memory to start. Who asks for one, as after a sign-in, has it
      // next, and doesn't wait for all.
      const lookNow = () => look(definition, isNamed(definition.kind))
      lastLook = lastLook.then(lookNow, lookNow)
      await lastLook
    }
  }

  /**
   * A session lacks models that its project's settings hide, or that its agent has no more and that nobody must go on being
   * offered. Only a look from outside tells which, and one a day is enough.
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
    if (located?.state !== 'ready' || lacksSecrets(located.runnable)) return undefined
    return { ...located.runnable, signIns }
  }

  /** Without them the agent would work under another account, or ask for a sign-in that it has. */
  function lacksSecrets(definition: AgentDefinition): boolean {
    if (host.secrets.isReadable()) return false
    const status = known.get(definition.kind)?.status
    return hasSecrets(host, definition) || (status !== undefined && hasStoredKey(status))
  }

  function whyMissing(kind: string): string {
    const definition = definitionOf(kind)
    const label = definition?.label ?? kind
    if (!definition && AGENTS.some((agent) => kind.startsWith(`${agent.kind}:`)))
      return 'The profile of this agent was removed or is switched off. Choose another agent to go on.'
    if (definition && !setUpAgent(host, definition))
      return `The settings of ${label} can't be read. Set the profile up again.`
    const located = locate(kind)
    if (located?.state === 'ready' && lacksSecrets(located.runnable)) {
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

  return {
    find,
    isKnown: (kind) => definitionOf(kind) !== undefined,
    lacksAdapter: (kind) => locate(kind)?.state === 'needs-adapter',
    whyMissing,
    require(kind, config) {
      const definition = find(kind, config)
      if (definition) return definition
      throw new HostError(422, 'agent_not_installed', whyMissing(kind))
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
      // A session that outlived an update tells of the old version.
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
      // Whoever asked for the look hears how it failed.
      await lastLook.catch(() => undefined)
    },
    async whileInstalling(kind, install) {
      const installation = { isInstalling: true }
      // Another one that waits for this one to end tells what becomes of both.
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

/** Nothing was learned of one that could not be asked, as without a network. It is asked again at the next look. */
const hasAnswered = ({ acpSessionEstablished }: AgentStatus) => acpSessionEstablished !== undefined

/** To ask one that never answers takes a minute and its process each time, so after two tries it is asked once a day. */
const isLeftAlone = ({ silence }: Known) =>
  silence !== undefined && silence.times > 1 && Date.now() - silence.at < DAY_MS

/** Most agents don't say whether someone is signed in. One that opens a session now, and refused it before, shows it. */
function provesSignIn({ authState, acpSessionEstablished }: AgentStatus): boolean {
  return authState === 'authenticated' || (authState === 'missing' && acpSessionEstablished === false)
}
