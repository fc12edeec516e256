import type { AgentStatus, AuthMethod } from '../contracts/records/agents/agentStatus.ts'

/* The ways of signing in that a status offers. */

/** The method that the agent carries out by itself, with nothing to type. */
export function agentAcpSignInMethod({ authMethods }: AgentStatus): AuthMethod | undefined {
  return authMethods?.find(({ type }) => type === undefined || type === 'agent')
}

export function agentLoginEnv({ authMethods }: AgentStatus): Record<string, string> | undefined {
  return authMethods?.find((method) => method.type === 'terminal')?.env
}

export function agentPrefersTerminalLogin({ preferTerminalLogin }: AgentStatus): boolean {
  return preferTerminalLogin === true
}

/** Tells the host which of its environments a request about the agent means. */
export function agentStatusEnvFields({ envKind, envDistro }: AgentStatus) {
  return { ...(envKind && { envKind }), ...(envDistro && { wslDistro: envDistro }) }
}
