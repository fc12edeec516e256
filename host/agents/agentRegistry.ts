import type { AgentStatus } from '../../renderer/contracts/records/agents/agentStatus.ts'
import type { AgentStatusReport } from '../../renderer/contracts/records/agents/agentStatusReport.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { agentErrorMessage } from './agentErrorMessage.ts'
import { AGENTS, type AgentDefinition } from './agentTable.ts'
import {
  absentAgent,
  agentWithoutAdapter,
  describeAgent,
  probeAgent,
  type SessionFacts,
} from './probeAgent.ts'
import { learnCapabilities } from './capabilities.ts'
import { locateAgent } from './locateAgent.ts'
import { practiceAgent } from './practiceAgent.ts'

/** Which agents this machine has, and what each of them can do. */
export type AgentRegistry = {
  /** How to run an agent, or nothing when it isn't installed. */
  find(kind: string): AgentDefinition | undefined
  /** Why `find` found nothing, for the user. */
  whyMissing(kind: string): string
  /** Like `find`, but refuses with that reason. */
  require(kind: string): AgentDefinition
  /** Whether a program came, went or changed since the last look. */
  isOutdated(): boolean
  report(): AgentStatusReport
  /** Looks for new agents. Those that have not changed are asked again only when they are named, or all are. */
  refresh(kinds?: readonly string[] | 'all'): Promise<void>
  /** A session tells more than a look from outside. */
  noteSession(kind: string, session: SessionFacts): void
  noteSignIn(kind: string, state: 'authenticated' | 'missing'): void
  /** Stops looking: the store is about to close. */
  close(): Promise<void>
}

/** What was learned about an installed program, good until the program changes. */
type Known = { program: string; status: AgentStatus }

const KNOWN_AGENTS = 'agents'

export function createAgentRegistry(host: HostContext): AgentRegistry {
  const { store, events, log, appVersion } = host
  const definitions = [...AGENTS, practiceAgent()]
  const known = new Map(Object.entries(readHostValue<Record<string, Known>>(store, KNOWN_AGENTS) ?? {}))
  let updatedAt = Date.now()
  let looking: Promise<void> | undefined
  const closing = new AbortController()
  const { signal } = closing

  const definitionOf = (kind: string) =>
    definitions.find((definition) => definition.kind === kind) ??
    // A profile of an agent is named after it: `codex:work`.
    definitions.find((definition) => kind.startsWith(`${definition.kind}:`))

  const statuses = () =>
    definitions.map((definition) => known.get(definition.kind)?.status ?? absentAgent(definition))

  function save(kind: string, program: string, status: AgentStatus): void {
    if (signal.aborted) return
    const before = known.get(kind)
    if (before?.program === program && JSON.stringify(before.status) === JSON.stringify(status)) return
    known.set(kind, { program, status })
    updatedAt = Date.now()
    writeHostValue(store, KNOWN_AGENTS, Object.fromEntries(known))
    events.publish({ type: 'agent-status-updated', agentKind: kind, status })
  }

  async function look(definition: AgentDefinition, isForced: boolean): Promise<void> {
    const located = locateAgent(host, definition)
    const { mark } = located
    if (located.state === 'absent') return save(definition.kind, mark, absentAgent(definition))
    if (located.state === 'needs-adapter')
      return save(definition.kind, mark, agentWithoutAdapter(definition, located.program))
    const before = known.get(definition.kind)
    const isSame = before?.program === mark
    if (isSame && !isForced) return
    try {
      save(definition.kind, mark, await probeAgent(located.runnable, appVersion, signal))
    } catch (error) {
      if (signal.aborted) return
      // The first line is ours; what the agent wrote itself may hold anything.
      log('agents', `${definition.label} could not be asked: ${agentErrorMessage(error)?.split('\n')[0]}`)
      // An agent that was too slow this time can still do what it could before.
      if (isSame) return
      const status = { ...absentAgent(definition), installed: true, executablePath: located.runnable.command }
      save(definition.kind, mark, status)
    }
  }

  async function lookForAll(kinds: readonly string[] | 'all' | undefined): Promise<void> {
    for (const definition of definitions) {
      const isMeant = !kinds || kinds === 'all' || kinds.includes(definition.kind)
      if (isMeant && !signal.aborted) await look(definition, kinds !== undefined)
    }
  }

  function locate(kind: string) {
    const definition = definitionOf(kind)
    return definition && locateAgent(host, definition)
  }

  function find(kind: string): AgentDefinition | undefined {
    const located = locate(kind)
    return located?.state === 'ready' ? located.runnable : undefined
  }

  function whyMissing(kind: string): string {
    const label = definitionOf(kind)?.label ?? kind
    return locate(kind)?.state === 'needs-adapter'
      ? `${label} needs its adapter. Install it, then try again.`
      : `${label} is not installed on this machine.`
  }

  return {
    find,
    whyMissing,
    require(kind) {
      const definition = find(kind)
      if (definition) return definition
      throw new HostError(422, 'agent_not_installed', whyMissing(kind))
    },
    isOutdated: () => definitions.some(({ kind }) => locate(kind)?.mark !== (known.get(kind)?.program ?? '')),
    report: () => ({
      windows: statuses(),
      wsl: [],
      detecting: looking !== undefined,
      updatedAt,
    }),
    async refresh(kinds) {
      // One after the other: agents take a while and much memory to start.
      const lookNow = () => lookForAll(kinds)
      const run = looking ? looking.then(lookNow, lookNow) : lookNow()
      looking = run
      try {
        await run
      } finally {
        if (looking === run) {
          looking = undefined
          updatedAt = Date.now()
          if (!signal.aborted) events.publish({ type: 'windows-agent-statuses', statuses: statuses() })
        }
      }
    },
    noteSession(kind, session) {
      const located = locate(kind)
      if (located?.state !== 'ready') return
      const { runnable: definition, mark } = located
      const status = describeAgent(definition, session)
      const { program = mark, status: before } = known.get(definition.kind) ?? {}
      // A session that outlived an update tells of the old version.
      if (program !== mark && before?.acpSessionEstablished) return
      if (before) {
        status.capabilities = learnCapabilities(before.capabilities, status.capabilities, session)
        if (status.authState === 'unknown') status.authState = before.authState
      }
      save(definition.kind, mark, status)
    },
    async close() {
      closing.abort()
      // Whoever asked for the look hears how it failed.
      await looking?.catch(() => undefined)
    },
    noteSignIn(kind, authState) {
      const before = known.get(definitionOf(kind)?.kind ?? kind)
      if (before) save(before.status.kind, before.program, { ...before.status, authState })
    },
  }
}
