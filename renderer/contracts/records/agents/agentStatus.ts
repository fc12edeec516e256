import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { AgentEnvironmentSchema } from './agentEnvironment.ts'
import { ProviderCapabilitiesSchema, type SlashCommandEntry } from './capabilities.ts'
import { PresentationModeSchema } from '../threads/threadConfig.ts'

export const AuthStateSchema = lazy(() => z.enum(['authenticated', 'missing', 'unknown']))
export type AuthState = z.infer<typeof AuthStateSchema>

/** The account with which an agent is signed in. */
export const ProviderMetadataSchema = lazy(() =>
  z.object({
    authenticatedAs: nonEmpty.optional(),
    organization: nonEmpty.optional(),
    plan: nonEmpty.optional(),
    authMethod: nonEmpty.optional(),
    connectedProviders: z
      .array(z.object({ label: nonEmpty, detail: nonEmpty.optional(), id: nonEmpty.optional() }))
      .optional(),
  }),
)
export type ProviderMetadata = z.infer<typeof ProviderMetadataSchema>

const authMethod = () => ({ id: nonEmpty, name: nonEmpty, description: text.nullish() })

/** A way to sign in. If it has no `type`, the agent itself handles the sign-in. */
export const AuthMethodSchema = lazy(() =>
  z.union([
    z.object({
      ...authMethod(),
      type: z.literal('env_var'),
      link: text.nullish(),
      vars: z.array(
        z.object({
          name: nonEmpty,
          label: text.nullish(),
          optional: flag.optional(),
          secret: flag.optional(),
          /** Whether the host has a value for this environment variable. Not every host reports this. */
          isSet: flag.optional(),
        }),
      ),
    }),
    z.object({
      ...authMethod(),
      type: z.literal('terminal'),
      args: z.array(text).optional(),
      env: z.record(text, text).optional(),
    }),
    z.object({ ...authMethod(), type: z.literal('agent').optional() }),
  ]),
)
export type AuthMethod = z.infer<typeof AuthMethodSchema>

export const GlobalPackageManagerSchema = lazy(() => z.enum(['npm-global', 'pnpm-global', 'bun-global']))

/** All methods by which a host can update an agent. */
export const AgentUpdateSourcesSchema = lazy(() => {
  const command = z.object({ binary: nonEmpty, args: z.array(text) })
  return z.object({
    builtIn: command.optional(),
    verifyBuiltInVersionChange: flag.optional(),
    preferPackageManagerOnWindows: z.array(GlobalPackageManagerSchema).optional(),
    windowsNpmInstallArgs: z.array(text).optional(),
    npm: nonEmpty.optional(),
    homebrewCask: nonEmpty.optional(),
    brew: nonEmpty.optional(),
    winget: nonEmpty.optional(),
    installer: z.object({ posix: command, windows: command }).optional(),
    latestVersionUrls: z.array(z.url()).optional(),
  })
})
export type AgentUpdateSources = z.infer<typeof AgentUpdateSourcesSchema>

/** How to sign in. Both an agent's status and each program that can run the agent have these members. */
const signIn = () => ({
  loginCommand: nonEmpty.optional(),
  /** The sign-in command as it is shown to the user. */
  loginCommandDisplay: nonEmpty.optional(),
  preferTerminalLogin: flag.optional(),
  authMethods: z.array(AuthMethodSchema).optional(),
  authLogoutSupported: flag.optional(),
  providerMetadata: ProviderMetadataSchema.optional(),
})

/** One of several programs that run the same agent. */
export const AgentRuntimeVariantSchema = lazy(() =>
  z.object({
    ...signIn(),
    presentationMode: PresentationModeSchema,
    installed: flag,
    version: nonEmpty.optional(),
    installationSource: nonEmpty.optional(),
    authState: AuthStateSchema,
    authUsesProviderLogin: flag,
    capabilities: ProviderCapabilitiesSchema,
  }),
)
export type AgentRuntimeVariant = z.infer<typeof AgentRuntimeVariantSchema>

/**
 * For agents that can be run by several programs: maps the prefix of a session's id to the program to use.
 */
export const SessionRuntimeRoutingSchema = lazy(() =>
  z.object({ prefixes: z.record(nonEmpty, nonEmpty), fallbackRuntime: nonEmpty.optional() }),
)
export type SessionRuntimeRouting = z.infer<typeof SessionRuntimeRoutingSchema>

/**
 * One agent on a host, either native or in a WSL distribution: whether it is installed and signed in, and
 * what it can do.
 */
export const AgentStatusSchema = lazy(() =>
  z.object({
    ...signIn(),
    kind: nonEmpty,
    label: nonEmpty,
    installed: flag,
    icon: text.optional(),
    executablePath: text.optional(),
    version: text.optional(),
    update: AgentUpdateSourcesSchema.optional(),
    /** Registry id of an adapter. The agent's own program is installed, but needs this adapter to run. */
    requiredRegistryAgentId: nonEmpty.optional(),
    /** Whether the host is installing the agent's program or adapter, no matter which window asked for it. */
    isInstalling: flag.optional(),
    /** Why the host's last attempt to install the agent failed. */
    installFailure: nonEmpty.optional(),
    /** Keys of agent settings that this host stores but can't pass to the agent. */
    unusedSettings: z.array(nonEmpty).optional(),
    /** Whether the agent's model may run on the user's own server, so that no company gets the prompts. */
    hasLocalModel: flag.optional(),
    authState: AuthStateSchema,
    acpSessionEstablished: flag.optional(),
    /** The agent's own error message, if it didn't answer the host's last query. */
    startFailure: nonEmpty.optional(),
    /** The sign-in state in the terminal and in the graphical view. If one is absent, `authState` applies. */
    presentationAuthStates: z
      .object({ terminal: AuthStateSchema.optional(), gui: AuthStateSchema.optional() })
      .optional(),
    presentationAuthUsesProviderLogin: z
      .object({ terminal: flag.optional(), gui: flag.optional() })
      .optional(),
    capabilities: ProviderCapabilitiesSchema,
    runtimeVariants: z.record(nonEmpty, AgentRuntimeVariantSchema).optional(),
    sessionRuntimeRouting: SessionRuntimeRoutingSchema.optional(),
    envKind: z.enum(['windows', 'wsl', 'posix']).optional(),
    envDistro: text.optional(),
  }),
)
export type AgentStatus = z.infer<typeof AgentStatusSchema>

/** `windows` has the statuses of the host's native environment on every platform, not only on Windows. */
export const AgentStatusesSchema = lazy(() =>
  z.object({
    windows: z.array(AgentStatusSchema).default([]),
    wsl: z.array(AgentStatusSchema).default([]),
    fromCache: flag,
  }),
)
export type AgentStatuses = z.infer<typeof AgentStatusesSchema>

export const AgentStatusScopeSchema = lazy(() =>
  z.object({ agentKinds: z.array(nonEmpty).min(1), envs: z.array(AgentEnvironmentSchema).optional() }),
)
export type AgentStatusScope = z.infer<typeof AgentStatusScopeSchema>

export function slashCommandListsEqual(
  a?: readonly SlashCommandEntry[],
  b?: readonly SlashCommandEntry[],
): boolean {
  return listsEqual(a, b, slashCommandMembers)
}

const slashCommandMembers = [
  'id',
  'label',
  'description',
  'argumentHint',
  'section',
  'skillName',
  'skillPath',
  'skillInvocation',
  'skillProvider',
  'skillScope',
  'pluginId',
  'pluginName',
] as const satisfies (keyof SlashCommandEntry)[]

function listsEqual<T>(
  a: readonly T[] | undefined,
  b: readonly T[] | undefined,
  members: readonly (keyof T)[],
): boolean {
  if (a === b) return true
  if (!a || !b || a.length !== b.length) return false
  return a.every((item, index) => members.every((member) => item[member] === b[index]?.[member]))
}
