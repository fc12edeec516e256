import { setTimeout as wait } from 'node:timers/promises'
import type { AgentStatus } from '../../renderer/contracts/records/agents/agentStatus.ts'
import { ProviderCapabilitiesSchema } from '../../renderer/contracts/records/agents/capabilities.ts'
import { discardFolder } from '../discardFolder.ts'
import type { HostContext } from '../hostContext.ts'
import { SignInMissingError, startAgentSession, type AgentSession } from './agentSession.ts'
import type { AgentDefinition } from './agentTable.ts'
import { describeCapabilities, learnCapabilities } from './capabilities.ts'
import { describeSignIn } from './signInMethods.ts'
import { makeTaskFolder } from './taskFolders.ts'
import { withTimeLimit } from '../withTimeLimit.ts'

/** What a session reports about its agent. */
export type SessionFacts = Pick<AgentSession, 'about' | 'choices' | 'commands' | 'isAsOffered' | 'signIn'>

const ANSWER_LIMIT_MS = 60_000
const COMMANDS_LIMIT_MS = 1000

/** Starts the agent for a moment, in an empty folder, and reads what a new session offers. */
export async function probeAgent(
  definition: AgentDefinition,
  host: Pick<HostContext, 'appVersion' | 'dataDir'>,
  signal: AbortSignal,
): Promise<AgentStatus> {
  const cwd = await makeTaskFolder(host)
  const silent = () => undefined
  try {
    const session = await startAgentSession({
      definition,
      cwd,
      mcpServers: [],
      appVersion: host.appVersion,
      signal: withTimeLimit(signal, ANSWER_LIMIT_MS),
      listener: {
        onUpdate: silent,
        onOptionsChanged: silent,
        onCommandOutput: silent,
        onPermission: () => Promise.resolve({ outcome: { outcome: 'cancelled' } }),
        onElicitation: () => Promise.resolve({ action: 'cancel' }),
      },
    })
    // The agent sends its commands a moment after it has opened the session.
    for (let waited = 0; session.commands.length === 0 && waited < COMMANDS_LIMIT_MS; waited += 50) {
      await wait(50)
    }
    const status = describeAgent(definition, session)
    await session.close()
    return { ...status, capabilities: learnCapabilities(noCapabilities, status.capabilities, session) }
  } catch (error) {
    if (!(error instanceof SignInMissingError)) throw error
    const facts = { about: error.about, choices: [], commands: [], isAsOffered: true, signIn: 'missing' }
    return { ...describeAgent(definition, facts as SessionFacts), acpSessionEstablished: false }
  } finally {
    await discardFolder(cwd)
  }
}

export function describeAgent(
  definition: AgentDefinition,
  { about, choices, commands, signIn }: SessionFacts,
): AgentStatus {
  return {
    ...absentAgent(definition),
    installed: true,
    executablePath: definition.command,
    ...(about.agentInfo?.version && { version: about.agentInfo.version }),
    ...(definition.version && { version: definition.version }),
    // An open session doesn't prove that the user is signed in: some agents only ask for a sign-in when they
    // get the first message.
    authState: signIn ?? (about.authMethods?.length ? 'unknown' : 'authenticated'),
    acpSessionEstablished: true,
    ...describeSignIn(about.authMethods, definition),
    authLogoutSupported: Boolean(about.agentCapabilities?.auth?.logout),
    capabilities: {
      ...describeCapabilities(about, choices, commands),
      supportsOneShot: definition.withoutTools !== undefined,
      supportsTextOnlyOneShot: definition.withoutTools !== undefined,
      supportsReadOnlyOneShotWorkspace: definition.withoutTools !== undefined,
      ...(definition.interactive && inTerminalToo()),
    },
  }
}

/**
 * The status of an installed agent without its adapter, the program that connects it to this host. Users can
 * choose the agent like any other, and are then offered the adapter, unless they use it in a terminal.
 */
export function agentWithoutAdapter(definition: AgentDefinition, program: string): AgentStatus {
  return {
    ...absentAgent(definition),
    installed: true,
    executablePath: program,
    requiredRegistryAgentId: definition.registryId,
    capabilities: { ...describeCapabilities({}, []), ...(definition.interactive && inTerminalToo()) },
  }
}

/**
 * The status of an agent that isn't installed. Clients would show its `update` command to the user, so it has
 * none: the host installs and updates agents itself.
 */
export function absentAgent({ kind, label }: AgentDefinition): AgentStatus {
  return {
    kind,
    label,
    installed: false,
    authState: 'unknown',
    envKind: process.platform === 'win32' ? 'windows' : 'posix',
    capabilities: noCapabilities,
  }
}

const noCapabilities = ProviderCapabilitiesSchema.parse({
  presentationMode: 'gui',
  presentationModes: ['gui'],
  liveInputMode: 'server',
})

/**
 * What an agent offers in its own terminal interface. Choices such as the model or the effort are left out,
 * because the host doesn't pass them on to this interface.
 */
function inTerminalToo(): Partial<AgentStatus['capabilities']> {
  const { models } = describeCapabilities({}, [])
  return {
    presentationModes: ['gui', 'terminal'],
    presentationCapabilities: {
      terminal: {
        models,
        efforts: [],
        fastModels: [],
        modes: ['agent'],
        approvalPolicies: [],
        liveInputMode: 'terminal',
      },
    },
  }
}
