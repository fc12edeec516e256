import { parseUrl } from '../../helpers/parseUrl.ts'
import type { McpServerConfig, McpServerTransport } from './mcpServer.ts'

/**
 * Stands for the value of a variable, a header, or a secret argument or parameter wherever a server leaves its host. Sent
 * back, it keeps the value.
 */
export const MCP_SECRET_MASK = '<redacted>'

export function maskMcpSecrets<T extends Pick<McpServerConfig, 'transport'>>(server: T): T {
  return { ...server, transport: mapMcpSecrets(server.transport, (value) => value && MCP_SECRET_MASK) }
}

/**
 * The server with its secrets as they are stored. Nothing when one is not: the same value must not go to another program
 * or another host than the one that it was given to.
 */
export function unmaskMcpSecrets(
  server: McpServerConfig,
  stored: readonly McpServerConfig[],
): McpServerConfig | undefined {
  if (!hasMaskedSecrets(server)) return server
  const sources = stored.filter(
    ({ id, transport }) => id === server.id && recipientOf(transport) === recipientOf(server.transport),
  )
  for (const { transport } of sources) {
    const known = secretsOf(transport)
    const unmasked = {
      ...server,
      transport: mapMcpSecrets(server.transport, (value, name) =>
        value === MCP_SECRET_MASK ? (known[name] ?? value) : value,
      ),
    }
    if (!hasMaskedSecrets(unmasked)) return unmasked
  }
  return undefined
}

/** Whether its masks can only stand for what this stored server has, and go to the same recipient. */
export function isMaskOf(server: McpServerConfig, stored: McpServerConfig): boolean {
  const known = secretsOf(stored.transport)
  return (
    server.id === stored.id &&
    recipientOf(server.transport) === recipientOf(stored.transport) &&
    Object.entries(secretsOf(server.transport)).every(
      ([name, value]) => value !== MCP_SECRET_MASK || Object.hasOwn(known, name),
    )
  )
}

export const hasMaskedSecrets = ({ transport }: Pick<McpServerConfig, 'transport'>): boolean =>
  Object.values(secretsOf(transport)).includes(MCP_SECRET_MASK)

function secretsOf(transport: McpServerTransport): Record<string, string> {
  const secrets: Record<string, string> = {}
  mapMcpSecrets(transport, (value, name) => (secrets[name] = value))
  return secrets
}

/** Who gets the secrets. */
export const recipientOf = (transport: McpServerTransport): string | undefined =>
  transport.type === 'stdio' ? `command ${transport.command}` : parseUrl(transport.url)?.origin

type Change = (value: string, name: string) => string

export function mapMcpSecrets(transport: McpServerTransport, change: Change): McpServerTransport {
  const mapped = (values: Record<string, string>) =>
    Object.fromEntries(Object.entries(values).map(([name, value]) => [name, change(value, name)]))
  return transport.type === 'stdio'
    ? { ...transport, args: mapSecretArguments(transport.args, change), env: mapped(transport.env) }
    : { ...transport, url: mapSecretParameters(transport.url, change), headers: mapped(transport.headers) }
}

/** As clients know it. */
export const maskMcpServerUrl = (url: string): string =>
  mapSecretParameters(url, (value) => value && MCP_SECRET_MASK)

/** Many services take their key in the address: `?apiKey=…` */
function mapSecretParameters(url: string, change: Change): string {
  const countOf = countNames()
  return url.replace(/([?&]([^?&#=]+)=)([^&#]*)/g, (parameter, before: string, name: string, value: string) =>
    isSecretName(name) ? before + change(value, `parameter ${countOf(name)} ${name}`) : parameter,
  )
}

/** Programs take keys as arguments, too. Which ones those are is told by their names, never by what they hold. */
function mapSecretArguments(args: readonly string[], change: Change): string[] {
  const countOf = countNames()
  return args.map((arg, index) => {
    const found = findSecret(arg, args[index - 1])
    if (!found) return arg
    const [before, secret, after] = found
    const name = before || args[index - 1]!
    // No variable has such a name.
    return before + change(secret, `argument ${countOf(name)} ${name}`) + after
  })
}

/** Tells the first of a name from the second. */
function countNames(): (name: string) => number {
  const times = new Map<string, number>()
  return (name) => {
    const time = (times.get(name) ?? 0) + 1
    times.set(name, time)
    return time
  }
}

/** `--api-key=…`, `API_KEY=…` after `-e`, `Authorization: …` after `--header` */
const NAMED_VALUES = [/^-{0,2}([\w-]+)(?:=|: *)/, /^--?[\w-]+=([\w-]+)(?:=|: *)/]
const URL_WITH_PASSWORD = /^([^]*?:\/\/[^\s/:@]*:)([^\s/@]+)(@[^]*)$/

function findSecret(arg: string, previous = ''): [before: string, secret: string, after: string] | undefined {
  if (/^--?[\w-]+$/.test(previous) && isSecretName(previous) && !arg.startsWith('-')) return ['', arg, '']
  for (const pattern of NAMED_VALUES) {
    const [before, name] = pattern.exec(arg) ?? []
    if (before && name && isSecretName(name)) return [before, arg.slice(before.length), '']
  }
  const [, before, password, after] = URL_WITH_PASSWORD.exec(arg) ?? []
  return before && password && after ? [before, password, after] : undefined
}

const isSecretName = (name: string) =>
  /(?:^|-)(?:(?:api|access|secret|private)?-?key|token|secret|password|passwd|pwd|pat|authorization|credentials?)$/.test(
    name
      .replace(/([a-z])([A-Z])/g, '$1-$2')
      .replaceAll('_', '-')
      .toLowerCase(),
  )
