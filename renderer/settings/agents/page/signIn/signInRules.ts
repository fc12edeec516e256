import { agentAcpSignInMethod } from '../../../../agents/agentSignIn.ts'
import type { AgentStatus, AuthMethod } from '../../../../contracts/records/agents/agentStatus.ts'
import { isGenericAgentKind } from '../../../../contracts/records/agents/providerKind.ts'
import { t } from '../../../../frame/text/t.ts'

export type CredentialsMethod = Extract<AuthMethod, { type: 'env_var' }>
export type SignInTarget = { status: AgentStatus; method: AuthMethod }

export const isAgentMethod = ({ type }: AuthMethod): boolean => type === undefined || type === 'agent'

export const registryAgentIdOf = (kind: string): string | undefined =>
  isGenericAgentKind(kind) ? kind.slice(kind.indexOf(':') + 1) : undefined

export function agentNeedsSignIn(status: AgentStatus): boolean {
  const variantNeedsIt = installedRuntimeVariants(status).some(
    ({ authUsesProviderLogin, authState, authMethods }) =>
      authUsesProviderLogin &&
      (authState === 'missing' ||
        (authState === 'unknown' &&
          hasAgentOrTerminalSignIn(authMethods?.length ? authMethods : status.authMethods))),
  )
  if (variantNeedsIt || status.authState === 'missing') return true
  return (
    status.authState === 'unknown' &&
    !status.acpSessionEstablished &&
    hasAgentOrTerminalSignIn(status.authMethods)
  )
}

/**
 * Whether the agent is installed but can't start a thread until the user signs in, or installs the adapter (a
 * program that connects the agent to the host).
 */
export function agentStatusNeedsAttention(status: AgentStatus): boolean {
  return status.installed && (agentNeedsSignIn(status) || status.requiredRegistryAgentId !== undefined)
}

/**
 * Whether the user can sign out. For a registry agent with credentials, signing out means that the host
 * deletes them.
 */
export function agentCanSignOut(status: AgentStatus, registryId: string | undefined): boolean {
  const variants = installedRuntimeVariants(status)
  if (variants.length > 0)
    return variants.some(
      ({ authState, authLogoutSupported }) => authState === 'authenticated' && authLogoutSupported,
    )
  const hasCredentials = registryId !== undefined && credentialsMethodOf([status]) !== undefined
  return status.authState === 'authenticated' && (status.authLogoutSupported === true || hasCredentials)
}

/** Returns the agent's status as if this runtime (one of the agent's programs) were the only one. */
export function runtimeVariantStatus(status: AgentStatus, runtimeId: string): AgentStatus {
  const variant = status.runtimeVariants?.[runtimeId]
  return {
    ...status,
    installed: variant?.installed ?? false,
    authState: variant?.authState ?? 'missing',
    version: variant?.version,
    loginCommand: variant?.loginCommand,
    loginCommandDisplay: variant?.loginCommandDisplay,
    preferTerminalLogin: variant?.preferTerminalLogin,
    authMethods: variant?.authMethods,
    authLogoutSupported: variant?.authLogoutSupported,
    providerMetadata: variant?.providerMetadata,
    runtimeVariants: variant && { [runtimeId]: variant },
  }
}

/**
 * Decides which ways to sign in the agent's page offers. `installed` are the agent's statuses on the selected
 * machine, `everywhere` those on that machine's host and on this window's own host.
 */
export function planSignIn(
  installed: readonly AgentStatus[],
  everywhere: readonly AgentStatus[],
  registryId: string | undefined,
) {
  const missing = installed.filter(({ authState }) => authState === 'missing')
  const targets = missing.length > 0 ? missing : installed
  const own = targets.flatMap((status) => {
    const method = agentAcpSignInMethod(status)
    return method ? { status, method } : []
  })
  const fallback = allMethods(everywhere).find(isAgentMethod)
  const borrowed = registryId && fallback && installed[0] ? [{ status: installed[0], method: fallback }] : []
  const agentTargets: SignInTarget[] = own.length > 0 ? own : borrowed
  const credentialsMethod = credentialsMethodOf(installed)
  const loginStatus =
    installed.find((status) => status.loginCommand && terminalMethodOf([status])) ??
    missing.find(({ loginCommand }) => loginCommand)
  const signOutTargets = installed.filter((status) => agentCanSignOut(status, registryId))
  const needsSignIn = installed.some(agentNeedsSignIn)
  const isSignedInByCredentials =
    credentialsMethod !== undefined && installed.every(({ authState }) => authState === 'authenticated')
  const isInRows = hasAgentOrTerminalSignIn(allMethods(everywhere)) && !isSignedInByCredentials
  const hasWay = agentTargets.length > 0 || loginStatus !== undefined || signOutTargets.length > 0
  return {
    missing,
    agentTargets,
    credentialsMethod,
    loginStatus,
    signOutTargets,
    needsSignIn,
    isInRows,
    hasStatusLine: !isInRows && hasWay && (needsSignIn || !credentialsMethod),
  }
}
export type SignInPlan = ReturnType<typeof planSignIn>

/**
 * Returns the sign-in methods for one installation of an agent. Its row shows the first one as a button, and
 * the others in a menu. If the agent isn't on this device, the terminal comes first, because the agent's own
 * method opens a page on the agent's screen.
 */
export function rowSignInMethods(
  status: AgentStatus,
  everywhere: readonly AgentStatus[],
  isOnThisDevice: boolean,
): AuthMethod[] {
  const byAgent =
    status.authMethods?.filter(isAgentMethod) ?? allMethods(everywhere).filter(isAgentMethod).slice(0, 1)
  const byTerminal = status.loginCommand
    ? [terminalMethodOf([status, ...everywhere]) ?? plainTerminalMethod()]
    : []
  if (status.preferTerminalLogin && byTerminal.length > 0) return byTerminal
  return isOnThisDevice ? [...byAgent, ...byTerminal] : [...byTerminal, ...byAgent]
}

export function rowSignInControls(status: AgentStatus, methods: readonly AuthMethod[], canLogout: boolean) {
  const { installed, authState, acpSessionEstablished } = status
  const hasMethod = methods.length > 0
  const warns =
    installed &&
    (agentNeedsSignIn(status) || (authState === 'unknown' && hasMethod && !acpSessionEstablished))
  const offersSignOut = installed && authState === 'authenticated' && !warns && canLogout
  // Offer the sign-in even if it's unknown whether the user is signed in: some agents start a session without
  // an account, then refuse the first message.
  return { warns, offersSignOut, offersSignIn: installed && hasMethod && !offersSignOut }
}

export function describeAgentAccount(
  { providerMetadata = {}, authState }: AgentStatus,
  { includeAuthFallback = true } = {},
): string | undefined {
  const { authenticatedAs, organization, plan, connectedProviders = [], authMethod } = providerMetadata
  const account = [authenticatedAs, organization, plan].filter(Boolean).join(' · ')
  if (account) return account
  if (connectedProviders.length > 0) {
    const names = connectedProviders.map(({ label }) => label).join(', ')
    return t('{count, plural, one {# provider} other {# providers}} · {names}', {
      count: connectedProviders.length,
      names,
    })
  }
  if (!includeAuthFallback) return undefined
  if (authMethod) return t('Signed in with {method}', { method: authMethod })
  return authState === 'authenticated' ? t('Signed in') : undefined
}

export const terminalMethodOf = (statuses: readonly AgentStatus[]) =>
  allMethods(statuses).find((method) => method.type === 'terminal')

export const plainTerminalMethod = (): AuthMethod => ({
  id: 'terminal-login',
  type: 'terminal',
  name: t('Sign in'),
})

const credentialsMethodOf = (statuses: readonly AgentStatus[]) =>
  allMethods(statuses).find((method) => method.type === 'env_var')

const allMethods = (statuses: readonly AgentStatus[]) =>
  statuses.flatMap(({ authMethods = [] }) => authMethods)

const hasAgentOrTerminalSignIn = (methods: readonly AuthMethod[] = []) =>
  methods.some(({ type }) => type !== 'env_var')

const installedRuntimeVariants = ({ runtimeVariants = {} }: AgentStatus) =>
  Object.values(runtimeVariants).filter(({ installed }) => installed)
