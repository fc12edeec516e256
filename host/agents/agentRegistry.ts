import { mkdtemp, rm } from 'node:fs/promises'
import { statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { AgentStatus } from '../../renderer/contracts/records/agents/agentStatus.ts'
import type { AgentStatusReport } from '../../renderer/contracts/records/agents/agentStatusReport.ts'
import { ProviderCapabilitiesSchema } from '../../renderer/contracts/records/agents/capabilities.ts'
import type { HostContext } from '../hostContext.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { agentErrorMessage } from './agentErrorMessage.ts'
import { AGENTS, type AgentDefinition } from './agentTable.ts'
import { describeCapabilities } from './capabilities.ts'
import { findExecutable } from './findExecutable.ts'
import { PRACTICE_AGENT_KIND, practiceAgent } from './practiceAgent.ts'
import { describeSignIn } from './signInMethods.ts'
import { SignInMissingError, startAgentSession, type AgentSession } from './agentSession.ts'

/** Which agents this machine has, and what each of them can do. */
export type AgentRegistry = {
  /** How to run an agent, or nothing when it isn't installed. */
  find(kind: string): AgentDefinition | undefined
  label(kind: string): string
  report(): AgentStatusReport
  /** Looks for new agents. Those that have not changed are asked again only when they are named, or all are. */
  refresh(kinds?: readonly string[] | 'all'): Promise<void>
  /** A session tells more than a look from outside. */
  noteSession(kind: string, session: Pick<AgentSession, 'about' | 'choices' | 'commands'>): void
  noteSignIn(kind: string, state: 'authenticated' | 'missing'): void
  /** Stops looking: the store is about to close. */
  close(): void
}

/** What was learned about an installed program, good until the program changes. */
type Known = { program: string; status: AgentStatus }

const KNOWN_AGENTS = 'agents'
const PROBE_LIMIT_MS = 60_000
const COMMANDS_LIMIT_MS = 1000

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
  let isClosed = false

  const definitionOf = (kind: string) =>
    definitions.find((definition) => definition.kind === kind) ??
    // A profile of an agent is named after it: `codex:work`.
    definitions.find((definition) => kind.startsWith(`${definition.kind}:`))

  function save(kind: string, program: string, status: AgentStatus): void {
    if (isClosed) return
    const before = known.get(kind)
    if (before?.program === program && JSON.stringify(before.status) === JSON.stringify(status)) return
    known.set(kind, { program, status })
    updatedAt = Date.now()
    writeHostValue(store, KNOWN_AGENTS, Object.fromEntries(known))
    events.publish({ type: 'agent-status-updated', agentKind: kind })
  }

  async function look(definition: AgentDefinition, isForced: boolean): Promise<void> {
    const program = programOf(definition, agentPath)
    if (!program) return save(definition.kind, '', notInstalled(definition))
    if (!isForced && known.get(definition.kind)?.program === program.state) return
    const status = await probe(definition, program.path, appVersion).catch((error: unknown) => {
      // The first line is ours; what the agent wrote itself may hold anything.
      log('agents', `${definition.label} could not be asked: ${agentErrorMessage(error)?.split('\n')[0]}`)
      return { ...notInstalled(definition), installed: true, executablePath: program.path }
    })
    save(definition.kind, program.state, status)
  }

  return {
    find(kind) {
      const definition = definitionOf(kind)
      const path = definition && findExecutable(definition.command, agentPath)
      return definition && path ? { ...definition, command: path } : undefined
    },
    label: (kind) => definitionOf(kind)?.label ?? kind,
    report: () => ({
      windows: definitions.map(
        (definition) => known.get(definition.kind)?.status ?? notInstalled(definition),
      ),
      wsl: [],
      detecting: looking !== undefined,
      updatedAt,
    }),
    async refresh(kinds) {
      // One after the other: agents take a while and much memory to start.
      const run = (looking ?? Promise.resolve()).then(async () => {
        for (const definition of definitions) {
          const isMeant = !kinds || kinds === 'all' || kinds.includes(definition.kind)
          if (isMeant && !isClosed) await look(definition, kinds !== undefined)
        }
      })
      looking = run
      await run
      if (looking !== run || isClosed) return
      looking = undefined
      updatedAt = Date.now()
      events.publish({ type: 'agent-status-updated' })
    },
    noteSession(kind, session) {
      const definition = definitionOf(kind)
      const program = definition && programOf(definition, agentPath)
      if (definition && program) {
        const status = describe(definition, program.path, session)
        const before = known.get(definition.kind)?.status
        if (before?.authState === 'authenticated') status.authState = 'authenticated'
        // A session names its commands a moment after it has begun.
        if (session.commands.length === 0) {
          status.capabilities.slashCommands = before?.capabilities.slashCommands
        }
        save(definition.kind, program.state, status)
      }
    },
    close: () => void (isClosed = true),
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

/** Starts the agent for a moment, in an empty folder, and reads what a new session offers. */
async function probe(definition: AgentDefinition, path: string, appVersion: string): Promise<AgentStatus> {
  const cwd = await mkdtemp(join(tmpdir(), 'quorvane-agent-'))
  const silent = () => undefined
  let tellCommands: () => void = silent
  const commandsTold = new Promise<void>((resolve) => (tellCommands = resolve))
  try {
    const session = await Promise.race([
      startAgentSession({
        definition: { ...definition, command: path },
        cwd,
        mcpServers: [],
        appVersion,
        listener: {
          onUpdate: silent,
          onOptionsChanged: tellCommands,
          onCommandOutput: silent,
          onPermission: () => Promise.resolve({ outcome: { outcome: 'cancelled' } }),
          onElicitation: () => Promise.resolve({ action: 'cancel' }),
        },
      }),
      new Promise<never>((_resolve, reject) => {
        setTimeout(() => reject(new Error('no answer within a minute')), PROBE_LIMIT_MS).unref()
      }),
    ])
    // Commands come by themselves, a moment after the session.
    await Promise.race([commandsTold, wait(COMMANDS_LIMIT_MS)])
    const status = describe(definition, path, session)
    await session.close()
    return status
  } catch (error) {
    if (!(error instanceof SignInMissingError)) throw error
    const status = describe(definition, path, { about: error.about, choices: [], commands: [] })
    return { ...status, authState: 'missing', acpSessionEstablished: false }
  } finally {
    await rm(cwd, { recursive: true, force: true })
  }
}

function describe(
  definition: AgentDefinition,
  path: string,
  { about, choices, commands }: Pick<AgentSession, 'about' | 'choices' | 'commands'>,
): AgentStatus {
  return {
    ...notInstalled(definition),
    installed: true,
    executablePath: path,
    ...(about.agentInfo?.version && { version: about.agentInfo.version }),
    // Some agents open sessions for everyone and ask for an account with the first message.
    authState: about.authMethods?.length ? 'unknown' : 'authenticated',
    acpSessionEstablished: true,
    ...describeSignIn(about.authMethods, path),
    authLogoutSupported: Boolean(about.agentCapabilities?.auth?.logout),
    capabilities: {
      ...describeCapabilities(about, choices, commands),
      // The practice agent has no words of its own for a title or a commit.
      supportsOneShot: definition.kind !== PRACTICE_AGENT_KIND,
    },
  }
}

function notInstalled({ kind, label, npm }: AgentDefinition): AgentStatus {
  return {
    kind,
    label,
    installed: false,
    authState: 'unknown',
    envKind: process.platform === 'win32' ? 'windows' : 'posix',
    ...(npm && { update: { npm } }),
    capabilities: noCapabilities,
  }
}

const noCapabilities = ProviderCapabilitiesSchema.parse({
  presentationMode: 'gui',
  presentationModes: ['gui'],
  liveInputMode: 'server',
})
