import { parseUrl } from '../../helpers/parseUrl.ts'
import type { McpServerConfig, McpServerTransport } from './mcpServer.ts'

/**
 * Replaces the secrets of an MCP server wherever its record leaves the host: the values of variables and
 * headers, and secret arguments and URL parameters. If a client sends the mask back, the host keeps the
 * stored value.
 */
export const MCP_SECRET_MASK = '<redacted>'

export function maskMcpSecrets<T extends Pick<McpServerConfig, 'transport'>>(server: T): T {
  return { ...server, transport: mapMcpSecrets(server.transport, (value) => value && MCP_SECRET_MASK) }
}

/**
 * Returns the server with its stored secrets instead of the masks. Undefined if one of them isn't stored for
 * the same recipient: a secret must not reach another program or host than the one it was entered for.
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

/** Whether `stored` has a secret for each mask in `server`, and sends these secrets to the same recipient. */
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

/** Identifies the program or host that gets the secrets. */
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

/** Returns the URL in the form that clients get, with masked secrets. */
export const maskMcpServerUrl = (url: string): string =>
  mapSecretParameters(url, (value) => value && MCP_SECRET_MASK)

/** Changes the secrets in a URL's query. Many services expect their key there, as in `?apiKey=…`. */
function mapSecretParameters(url: string, change: Change): string {
  const countOf = countNames()
  return url.replace(/([?&]([^?&#=]+)=)([^&#]*)/g, (parameter, before: string, name: string, value: string) =>
    isSecretName(name) ? before + change(value, `parameter ${countOf(name)} ${name}`) : parameter,
  )
}

/**
 * Changes the secrets in a program's arguments. They are recognized by the names of the arguments, except for
 * passwords in URLs.
 */
function mapSecretArguments(args: readonly string[], change: Change): string[] {
  const countOf = countNames()
  return args.map((arg, index) => {
    const found = findSecret(arg, args[index - 1])
    if (!found) return arg
    const [before, secret, after] = found
    const name = before || args[index - 1]!
    // The key under which the secret is stored contains spaces, so it can't equal the name of a variable.
    return before + change(secret, `argument ${countOf(name)} ${name}`) + after
  })
}

/** Counts how often a name has occurred, to distinguish arguments with the same name. */
function countNames(): (name: string) => number {
  const times = new Map<string, number>()
  return (name) => {
    const time = (times.get(name) ?? 0) + 1
    times.set(name, time)
    return time
  }
}

/** Matches `--api-key=…`, `API_KEY=…` after `-e`, and `Authorization: …` after `--header`. */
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
