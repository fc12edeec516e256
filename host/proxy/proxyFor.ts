/* Where a network lets nobody out but through a proxy, the user's variables name it. Node itself reads none of them. */

export type Environment = Readonly<Record<string, string | undefined>>

/** Our own programs talk to each other there. */
const LOOPBACK = ['localhost', '127.0.0.1', '::1', '[::1]']

/** The lower-case name counts first, as for most programs. */
const readVariable = (env: Environment, name: string) => env[name.toLowerCase()] || env[name] || undefined

/** Any other kind would end the host while it starts. */
const KNOWN_KIND = /^(https?|socks5):\/\/[^/]/i

/** Most programs also take `proxy.example:8080`, so that is what many people have there. */
export function readProxy(env: Environment, name: 'HTTP_PROXY' | 'HTTPS_PROXY'): string | undefined {
  // That one is where most people have a SOCKS proxy, which desktops write as "socks://".
  const proxy = (readVariable(env, name) ?? readVariable(env, 'ALL_PROXY'))?.trim()
  const address =
    proxy &&
    (proxy.includes('://') ? proxy.replace(/^socks(5h)?:/i, 'socks5:') : `http://${proxy}`)
      // In a password as it was typed, a percent sign begins no code.
      .replace(/%(?![\da-f]{2})/gi, '%25')
  return address && KNOWN_KIND.test(address) && URL.canParse(address) ? address : undefined
}

export const directHosts = (env: Environment) =>
  [...LOOPBACK, ...(readVariable(env, 'NO_PROXY') ?? '').split(/[\s,]+/)].filter(Boolean)

/**
 * For agents, which reach the host's own servers on this machine: most would ask the proxy for them. Without one they get
 * nothing, as some programs look no further for the system's proxy then. Others fail at an IPv6 address there.
 */
export function pastProxy(env: Environment): Record<string, string> {
  if (!['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY'].some((name) => readVariable(env, name))) return {}
  const direct = (known = '') => (known.trim() === '*' ? known : `${known && `${known},`}localhost,127.0.0.1`)
  const common = readVariable(env, 'NO_PROXY')
  return { NO_PROXY: direct(env.NO_PROXY || common), no_proxy: direct(common) }
}

/** The proxy for an address; none where the way there is direct. */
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
