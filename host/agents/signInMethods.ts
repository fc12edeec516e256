import type { AuthMethod as AcpAuthMethod } from '@agentclientprotocol/sdk/unstable'
import {
  type AgentStatus,
  type AuthMethod,
  AuthMethodSchema,
} from '../../renderer/contracts/records/agents/agentStatus.ts'
import { commandLine } from '../terminals/commandLine.ts'
import type { AgentDefinition } from './agentTable.ts'

/** Returns the ways to sign in to an agent, and the command for signing in through a terminal. */
export function describeSignIn(
  methods: readonly AcpAuthMethod[] | null | undefined,
  {
    command,
    adapts,
    codeSignInArgs,
    env = {},
    secretEnv = {},
  }: Pick<AgentDefinition, 'command' | 'adapts' | 'codeSignInArgs' | 'env' | 'secretEnv'>,
): Pick<AgentStatus, 'authMethods' | 'loginCommand' | 'loginCommandDisplay'> {
  const name = programName(command)
  const authMethods = (methods ?? [])
    // This method shows a code in a conversation, but a sign-in has no conversation. So the agent's own program
    // shows the code in a terminal, or the method is left out.
    .flatMap((method) => {
      if (!method.id.endsWith('device-code')) return [method]
      return codeSignInArgs ? [{ ...method, type: 'terminal' as const, args: codeSignInArgs }] : []
    })
    // The "Sign in" button uses the first method. Those that only read a key from the agent's environment
    // go last, as few users have one there.
    .toSorted((one, other) => Number(readsKey(one)) - Number(readsKey(other)))
    .map((method) => toAuthMethod(method, name))
    // Some agents run behind an adapter, which connects them to the host. To sign in through a terminal, the
    // adapter needs the environment variable with the path of the agent's own program.
    .map((method) => (method.type === 'terminal' ? { ...method, env: { ...env, ...method.env } } : method))
    .map((method) =>
      method.type === 'env_var'
        ? { ...method, vars: method.vars.map((each) => ({ ...each, isSet: each.name in secretEnv })) }
        : method,
    )
  const terminal = authMethods.find((method) => method.type === 'terminal')
  if (!terminal) return { authMethods }
  const args = terminal.args ?? []
  // Show the command for the agent's own program. The adapter, which connects the agent to the host, isn't on
  // the terminal's PATH, and would only pass the arguments after `cli` or `--cli` on to that program.
  const shown =
    adapts && /^(?:--)?cli$/.test(args[0] ?? '') ? [adapts.program, ...args.slice(1)] : [name, ...args]
  return {
    authMethods,
    loginCommand: commandLine([command, ...args]),
    loginCommandDisplay: commandLine(shown),
  }
}

/** Whether the host has stored a key for signing in to the agent. */
export const hasStoredKey = ({ authMethods }: Pick<AgentStatus, 'authMethods'>): boolean =>
  authMethods?.some((method) => method.type === 'env_var' && method.vars.some(({ isSet }) => isSet)) === true

const readsKey = ({ _meta }: AcpAuthMethod) => _meta?.['api-key'] !== undefined

/**
 * Converts a sign-in method. Agents that are older than the protocol's methods for terminals describe
 * these in `_meta`, in one of two ways.
 */
function toAuthMethod({ _meta, ...method }: AcpAuthMethod, ownName: string): AuthMethod {
  const login = (_meta?.['terminal-auth'] ?? {}) as { command?: string; args?: string[] }
  const isOwnLogin = login.command !== undefined && programName(login.command) === ownName
  const { type, args, env } = {
    ...(isOwnLogin && { type: 'terminal', args: login.args }),
    ..._meta,
    ...method,
  } as { type?: string; args?: string[]; env?: Record<string, string> }
  const { id, name, description } = method
  const byVariables = type === 'env_var' && AuthMethodSchema.safeParse({ ..._meta, ...method }).data
  if (byVariables) return byVariables
  const common = { id, name, ...(description && { description }) }
  return type === 'terminal' ? { ...common, type, ...(args && { args }), ...(env && { env }) } : common
}

/** The name with which the user starts the program. On Windows, that is without its extension. */
const programName = (command: string) =>
  command
    .split(/[\\/]/)
    .at(-1)!
    .replace(/\.(?:cmd|exe|bat)$/i, '')
