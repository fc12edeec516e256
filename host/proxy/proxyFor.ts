/*
 * In some networks, all connections must use a proxy, which is named in the user's environment variables.
 * Node itself ignores these.
 */

export type Environment = Readonly<Record<string, string | undefined>>

/**
 * Host names that are never reached through the proxy, because our own programs use them to reach each other.
 */
const LOOPBACK = ['localhost', '127.0.0.1', '::1', '[::1]']

/** The lower-case name takes precedence, as in most programs. */
const readVariable = (env: Environment, name: string) => env[name.toLowerCase()] || env[name] || undefined

/**
 * The kinds of proxies that the host supports. Any other kind is ignored, because it would keep the host from
 * starting.
 */
const KNOWN_KIND = /^(https?|socks5):\/\/[^/]/i

/** Returns the address of the user's proxy. Accepts `proxy.example:8080`, because most programs do. */
export function readProxy(env: Environment, name: 'HTTP_PROXY' | 'HTTPS_PROXY'): string | undefined {
  // ALL_PROXY often names a SOCKS proxy, which desktops write as "socks://".
  const proxy = (readVariable(env, name) ?? readVariable(env, 'ALL_PROXY'))?.trim()
  const address =
    proxy &&
    (proxy.includes('://') ? proxy.replace(/^socks(5h)?:/i, 'socks5:') : `http://${proxy}`)
      // Encode a percent sign that doesn't begin an escape code, because a password may contain one.
      .replace(/%(?![\da-f]{2})/gi, '%25')
  return address && KNOWN_KIND.test(address) && URL.canParse(address) ? address : undefined
}

export const directHosts = (env: Environment) =>
  [...LOOPBACK, ...(readVariable(env, 'NO_PROXY') ?? '').split(/[\s,]+/)].filter(Boolean)

/**
 * Environment variables for agents that have to reach the host's own servers on this machine. Without these,
 * most agents would use the proxy for that. Empty if there is no proxy, because some programs ignore the
 * system's proxy once a variable is set. IPv6 addresses are left out, because some programs fail to read
 * them.
 */
export function proxyBypassVariables(env: Environment): Record<string, string> {
  if (!['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY'].some((name) => readVariable(env, name))) return {}
  const direct = (known = '') => (known.trim() === '*' ? known : `${known && `${known},`}localhost,127.0.0.1`)
  const common = readVariable(env, 'NO_PROXY')
  return { NO_PROXY: direct(env.NO_PROXY || common), no_proxy: direct(common) }
}

/** Returns the proxy for an address, or undefined for a direct connection. */
export function proxyFor(address: string | URL, env: Environment = process.env): URL | undefined {
  const { protocol, hostname, port } = new URL(address)
  const proxy = (protocol === 'https:' && readProxy(env, 'HTTPS_PROXY')) || readProxy(env, 'HTTP_PROXY')
  const isDirect = directHosts(env).some((entry) => {
    if (entry === '*') return true
    const [, host = '', only] = /^(.*?)(?::(\d+))?$/.exec(entry.includes('::') ? `[${entry}]` : entry) ?? []
    const name = host.replace(/^\*?\./, '').toLowerCase()
    const isMeant = hostname === name || hostname.endsWith(`.${name}`)
    return isMeant && (only === undefined || only === (port || (protocol === 'https:' ? '443' : '80')))
  })
  return proxy && !isDirect ? new URL(proxy) : undefined
}
