import { statSync } from 'node:fs'
import type { AgentStatus } from '../../renderer/contracts/records/agents/agentStatus.ts'
import type { AgentStatusReport } from '../../renderer/contracts/records/agents/agentStatusReport.ts'
import type { HostContext } from '../hostContext.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { agentErrorMessage } from './agentErrorMessage.ts'
import { AGENTS, type AgentDefinition } from './agentTable.ts'
import { absentAgent, describeAgent, probeAgent, type SessionFacts } from './probeAgent.ts'
import { learnCapabilities } from './capabilities.ts'
import { findExecutable } from './findExecutable.ts'
import { practiceAgent } from './practiceAgent.ts'

/** Which agents this machine has, and what each of them can do. */
export type AgentRegistry = {
  /** How to run an agent, or nothing when it isn't installed. */
  find(kind: string): AgentDefinition | undefined
  label(kind: string): string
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

export function createAgentRegistry({
  store,
  events,
  log,
  appVersion,
  agentPath,
}: HostContext): AgentRegistry {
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

  function save(kind: string, program: string, status: AgentStatus): void {
    if (signal.aborted) return
    const before = known.get(kind)
    if (before?.program === program && JSON.stringify(before.status) === JSON.stringify(status)) return
    known.set(kind, { program, status })
    updatedAt = Date.now()
    writeHostValue(store, KNOWN_AGENTS, Object.fromEntries(known))
    events.publish({ type: 'agent-status-updated', agentKind: kind })
  }

  async function look(definition: AgentDefinition, isForced: boolean): Promise<void> {
    const program = programOf(definition, agentPath)
    if (!program) return save(definition.kind, '', absentAgent(definition))
    const before = known.get(definition.kind)
    const isSame = before?.program === program.state
    if (isSame && !isForced) return
    try {
      save(definition.kind, program.state, await probeAgent(definition, program.path, appVersion, signal))
    } catch (error) {
      if (signal.aborted) return
      // The first line is ours; what the agent wrote itself may hold anything.
      log('agents', `${definition.label} could not be asked: ${agentErrorMessage(error)?.split('\n')[0]}`)
      // An agent that was too slow this time can still do what it could before.
      if (isSame) return
      const status = { ...absentAgent(definition), installed: true, executablePath: program.path }
      save(definition.kind, program.state, status)
    }
  }

  async function lookForAll(kinds: readonly string[] | 'all' | undefined): Promise<void> {
    for (const definition of definitions) {
      const isMeant = !kinds || kinds === 'all' || kinds.includes(definition.kind)
      if (isMeant && !signal.aborted) await look(definition, kinds !== undefined)
    }
  }

  return {
    find(kind) {
      const definition = definitionOf(kind)
      const path = definition && findExecutable(definition.command, agentPath)
      return definition && path ? { ...definition, command: path } : undefined
    },
    label: (kind) => definitionOf(kind)?.label ?? kind,
    report: () => ({
      windows: definitions.map((definition) => known.get(definition.kind)?.status ?? absentAgent(definition)),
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
          if (!signal.aborted) events.publish({ type: 'agent-status-updated' })
        }
      }
    },
    noteSession(kind, session) {
      const definition = definitionOf(kind)
      const program = definition && programOf(definition, agentPath)
      if (!definition || !program) return
      const status = describeAgent(definition, program.path, session)
      const before = known.get(definition.kind)?.status
      if (before) {
        status.capabilities = learnCapabilities(before.capabilities, status.capabilities, session)
        if (status.authState === 'unknown') status.authState = before.authState
      }
      save(definition.kind, program.state, status)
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

/** An installed program and the mark by which a new version of it is told. */
function programOf(
  { command }: AgentDefinition,
  agentPath: string,
): { path: string; state: string } | undefined {
  const path = findExecutable(command, agentPath)
  // Package managers give files the date of their making, but the file system notes when they came.
  return path ? { path, state: `${path} ${statSync(path).ctimeMs}` } : undefined
}
