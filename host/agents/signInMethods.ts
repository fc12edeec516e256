import type { AuthMethod as AcpAuthMethod } from '@agentclientprotocol/sdk/unstable'
import {
  type AgentStatus,
  type AuthMethod,
  AuthMethodSchema,
} from '../../renderer/contracts/records/agents/agentStatus.ts'
import type { AgentDefinition } from './agentTable.ts'

/** How a user signs in to an agent, and the command that does it in a terminal. */
export function describeSignIn(
  methods: readonly AcpAuthMethod[] | null | undefined,
  {
    command,
    adapts,
    env = {},
    secretEnv = {},
  }: Pick<AgentDefinition, 'command' | 'adapts' | 'env' | 'secretEnv'>,
): Pick<AgentStatus, 'authMethods' | 'loginCommand' | 'loginCommandDisplay'> {
  const name = programName(command)
  const authMethods = (methods ?? [])
    // It shows a code in a conversation, and a sign-in has none.
    .filter(({ id }) => !id.endsWith('device-code'))
    // The first is what "Sign in" does. This one only reads a key from the agent's environment, where few have one.
    .toSorted((one, other) => Number(readsKey(one)) - Number(readsKey(other)))
    .map((method) => toAuthMethod(method, name))
    // An adapter has to find the user's program in a terminal too.
    .map((method) => (method.type === 'terminal' ? { ...method, env: { ...env, ...method.env } } : method))
    .map((method) =>
      method.type === 'env_var'
        ? { ...method, vars: method.vars.map((each) => ({ ...each, isSet: each.name in secretEnv })) }
        : method,
    )
  const terminal = authMethods.find((method) => method.type === 'terminal')
  if (!terminal) return { authMethods }
  const args = terminal.args ?? []
  // The adapter lies where no terminal finds it. It hands what follows to the program that the user knows.
  const shown = adapts && args[0] === '--cli' ? [adapts.program, ...args.slice(1)] : [name, ...args]
  return {
    authMethods,
    loginCommand: commandLine([command, ...args]),
    loginCommandDisplay: commandLine(shown),
  }
}

/** Whether the host holds a key that the agent signs in with. */
export const hasStoredKey = ({ authMethods }: Pick<AgentStatus, 'authMethods'>): boolean =>
  authMethods?.some((method) => method.type === 'env_var' && method.vars.some(({ isSet }) => isSet)) === true

const readsKey = ({ _meta }: AcpAuthMethod) => _meta?.['api-key'] !== undefined

/** Agents that were built before the protocol had terminal methods tell them beside it, in one of two ways. */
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

/** As the user calls it, which on Windows is without its ending. */
const programName = (command: string) =>
  command
    .split(/[\\/]/)
    .at(-1)!
    .replace(/\.(?:cmd|exe|bat)$/i, '')

/** To be typed into a terminal, which on Windows is PowerShell. There, a quoted program is a text unless it is called. */
export function commandLine(parts: readonly string[], platform = process.platform): string {
  if (platform === 'win32') {
    const words = parts.map((part) =>
      /^[\w%+=:./\\-]+$/.test(part) ? part : `'${part.replaceAll("'", "''")}'`,
    )
    return (words[0]?.startsWith("'") ? '& ' : '') + words.join(' ')
  }
  const isPlain = (part: string) => /^[\w@%+=:,./-]+$/.test(part)
  return parts.map((part) => (isPlain(part) ? part : `'${part.replaceAll("'", `'\\''`)}'`)).join(' ')
}
