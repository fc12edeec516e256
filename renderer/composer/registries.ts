/*
 * Holds module-level maps from an agent kind to the functions that build its composer controls,
 * its list of runtimes and its slash commands. Registration writes to a map, and the getters read
 * through `lookupByProviderKind`, so a getter finds nothing for a kind until its registration has
 * run. Registering the same kind again replaces the earlier entry.
 */
import { lookupByProviderKind } from '../agents/lookupByProviderKind.ts'
import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import type { SlashCommandEntry } from '../contracts/records/agents/capabilities.ts'
import { isGenericAgentKind } from '../contracts/records/agents/providerKind.ts'
import type { Project } from '../contracts/records/projects/project.ts'
import type { PresentationMode } from '../contracts/records/threads/threadConfig.ts'
import type { SlashCommandAction, SlashCommandOffer } from './builtInSlashCommands.ts'
import type { ComposerControl, ComposerControlsContext } from './types.ts'

/*
 * The agents' modules register here, once, at startup, what the composer does differently for them. Their
 * config resolvers are in `agents/providerConfigResolvers.ts`.
 */

export type ComposerControlsBuilder = (context: ComposerControlsContext) => ComposerControl[]
export type ProviderComposerControls =
  | ComposerControlsBuilder
  | Partial<Record<'shared' | PresentationMode, ComposerControlsBuilder>>

const controlBuilders = new Map<string, ProviderComposerControls>()

export function registerProviderComposerControls(kind: string, controls: ProviderComposerControls): void {
  controlBuilders.set(kind, controls)
}

export function getProviderComposerControls(kind: string): ComposerControlsBuilder | undefined {
  const registered = lookupByProviderKind(controlBuilders, kind)
  // A single builder, or undefined for an unknown kind, is returned as it is. Only an object with
  // builders per mode has to be combined into one function, so callers don't need to know which
  // form was registered.
  if (typeof registered !== 'object') return registered
  return (context) => {
    // The mode is read on each call, so one returned builder serves all modes. If `shared` gives
    // two controls and the mode's builder one, the result has three, with the shared ones first.
    // Without a mode, or without a builder for it, only the shared ones remain.
    const forMode = context.presentationMode && registered[context.presentationMode]
    return [...(registered.shared?.(context) ?? []), ...(forMode?.(context) ?? [])]
  }
}

export type NpmPackageQuery = { name: string; minVersion?: string; maxExclusiveMajor?: number }

/** A program that runs an agent, and where its updates come from. */
export type ProviderRuntime = {
  id: string
  label: string
  installed: boolean
  installedVersion?: string | undefined
  channel:
    | { kind: 'agent-binary' }
    | {
        kind: 'npm-package'
        query: NpmPackageQuery
        commandForVersion?: ((project: Project, version: string) => string | undefined) | undefined
        /**
         * Reserves the package for an installation or update, and returns the function that releases it.
         * Returns undefined if another operation is using the package.
         */
        reservePackage?: ((hostId: string | undefined) => (() => void) | undefined) | undefined
      }
    | { kind: 'acp-registry'; agentId: string }
}
export type ProviderRuntimesBuilder = (input: { agentStatus: AgentStatus }) => ProviderRuntime[]
export type ProviderRuntimesVariant = 'default' | 'provider-list'

const runtimeBuilders: Record<ProviderRuntimesVariant, Map<string, ProviderRuntimesBuilder>> = {
  default: new Map(),
  'provider-list': new Map(),
}

export function registerProviderRuntimes(
  kind: string,
  build: ProviderRuntimesBuilder,
  variant: ProviderRuntimesVariant = 'default',
): void {
  runtimeBuilders[variant].set(kind, build)
}

export function getProviderRuntimesBuilder(
  kind: string,
  variant: ProviderRuntimesVariant = 'default',
): ProviderRuntimesBuilder | undefined {
  const own = lookupByProviderKind(runtimeBuilders[variant], kind)
  // A generic kind gets no fallback, so it may return undefined here even if a default builder is
  // registered. For other kinds, a builder that is registered only as `default` also answers a
  // request for `provider-list`.
  if (own || isGenericAgentKind(kind)) return own
  return lookupByProviderKind(runtimeBuilders.default, kind)
}

export type SlashCommandProvider = {
  buildCommands: (offer: SlashCommandOffer) => SlashCommandEntry[]
  /** Whether to list the commands of the agent's session as well. */
  includeSessionCommands?: boolean
  /**
   * May return undefined, so callers must handle text that has no local action.
   */
  resolveLocalAction?: (text: string) => SlashCommandAction | undefined
}

const slashProviders = new Map<string, SlashCommandProvider>()

export function registerProviderSlashCommands(kind: string, provider: SlashCommandProvider): void {
  slashProviders.set(kind, provider)
}

export function getProviderSlashCommands(kind: string): SlashCommandProvider | undefined {
  return lookupByProviderKind(slashProviders, kind)
}
