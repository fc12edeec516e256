import type * as z from 'zod'
import type { ProcedureDescriptor } from './define.ts'
import { agentCredentialProcedures } from './groups/agentCredentials.ts'
import { agentProcedures } from './groups/agents.ts'
import { browserProcedures } from './groups/browser.ts'
import { clientDatabaseProcedures } from './groups/clientDatabase.ts'
import { desktopProcedures } from './groups/desktop.ts'
import { experimentProcedures } from './groups/experiments.ts'
import { forgeProcedures } from './groups/forge.ts'
import { forgeCommandLineProcedures } from './groups/forgeCommandLine.ts'
import { gitProcedures } from './groups/git.ts'
import { hexVoiceProcedures } from './groups/hexVoice.ts'
import { hostFunctions } from './groups/hostFunctions.ts'
import { languageServerProcedures } from './groups/languageServers.ts'
import { mcpProcedures } from './groups/mcp.ts'
import { memoryTextProcedures } from './groups/memoryText.ts'
import { modelProviderProcedures } from './groups/modelProviders.ts'
import { pluginProcedures } from './groups/plugins.ts'
import { profileProcedures } from './groups/profile.ts'
import { projectFileProcedures } from './groups/projectFiles.ts'
import { prWatchProcedures } from './groups/prWatches.ts'
import { scheduleProcedures } from './groups/schedules.ts'
import { sessionImportProcedures } from './groups/sessionImport.ts'
import { settingsProcedures } from './groups/settings.ts'
import { skillProcedures } from './groups/skills.ts'
import { sshProcedures } from './groups/ssh.ts'
import { threadProcedures } from './groups/threads.ts'
import { threadVoiceProcedures } from './groups/threadVoice.ts'

export const ProcedureCatalogue = {
  ...threadProcedures,
  ...agentProcedures,
  ...agentCredentialProcedures,
  ...modelProviderProcedures,
  ...threadVoiceProcedures,
  ...hexVoiceProcedures,
  ...gitProcedures,
  ...forgeCommandLineProcedures,
  ...forgeProcedures,
  ...prWatchProcedures,
  ...experimentProcedures,
  ...scheduleProcedures,
  ...projectFileProcedures,
  ...languageServerProcedures,
  ...mcpProcedures,
  ...pluginProcedures,
  ...skillProcedures,
  ...memoryTextProcedures,
  ...sessionImportProcedures,
  ...profileProcedures,
  ...settingsProcedures,
  ...sshProcedures,
  ...clientDatabaseProcedures,
  ...desktopProcedures,
  ...browserProcedures,
}

type Catalogue = typeof ProcedureCatalogue
type Callable = Catalogue & typeof hostFunctions

export type ProcedureName = keyof Catalogue
/**
 * Names of all procedures. Includes functions of the desktop shell that clients can call on a paired host
 * like a procedure.
 */
export type CallableName = keyof Callable

/** The arguments that callers pass. Members with a default may be missing. */
export type ProcedureArgs<Name extends CallableName> = Parameters<Callable[Name]['parseArgs']>
/** The payload that the host receives: validated and with its defaults. */
export type ProcedurePayload<Name extends CallableName> = ReturnType<Callable[Name]['parseArgs']>
export type ProcedureResult<Name extends CallableName> = z.output<NonNullable<Callable[Name]['resultSchema']>>

/** Every procedure as a function of its arguments. */
export type HostProcedures = {
  [Name in ProcedureName]: (...args: ProcedureArgs<Name>) => Promise<ProcedureResult<Name>>
}

/**
 * Returns the descriptor of a procedure, or of a desktop shell function that clients can call on a paired
 * host like a procedure.
 */
export function procedureDescriptor(name: string): ProcedureDescriptor | undefined {
  const table = Object.hasOwn(ProcedureCatalogue, name) ? ProcedureCatalogue : hostFunctions
  return Object.hasOwn(table, name)
    ? (table as unknown as Record<string, ProcedureDescriptor>)[name]
    : undefined
}

/** Builds the payload of a call. Throws if the arguments are invalid or the procedure doesn't exist. */
export function procedurePayloadFromArgs(name: string, args: readonly unknown[]): unknown {
  const descriptor = procedureDescriptor(name)
  if (!descriptor) throw new TypeError(`Unknown host procedure "${name}".`)
  return descriptor.parseArgs(...args)
}

export function createProcedureFunctions(
  request: (name: ProcedureName, args: unknown[]) => Promise<unknown>,
): HostProcedures {
  const names = Object.keys(ProcedureCatalogue) as ProcedureName[]
  return Object.fromEntries(
    names.map((name) => [name, (...args: unknown[]) => request(name, args)]),
  ) as HostProcedures
}

/** A call in the form that the desktop shell takes. The shell identifies procedures by their channels. */
export type ProcedureInvocation = { channel: string; payload: unknown }

export function procedureInvocation(name: ProcedureName, args: readonly unknown[]): ProcedureInvocation {
  const { channel } = ProcedureCatalogue[name]
  return { channel, payload: procedurePayloadFromArgs(name, args) }
}

/** Increment with every change that an older desktop shell can't handle. */
export const PROCEDURE_MAP_VERSION = 1

export function checkProcedureMapVersion(version: unknown): void {
  if (version !== PROCEDURE_MAP_VERSION) throw new Error(`Unsupported procedure map version: ${version}`)
}
