import { directHosts, type Environment, readProxy } from './proxyFor.ts'

/** Makes every later `fetch` of this process use the user's proxy. */
export async function followProxy(env: Environment = process.env): Promise<void> {
  const httpProxy = readProxy(env, 'HTTP_PROXY')
  const httpsProxy = readProxy(env, 'HTTPS_PROXY') ?? httpProxy
  if (!httpsProxy) return
  const { EnvHttpProxyAgent, setGlobalDispatcher } = await import('undici')
  // Decode the user name and the password: otherwise, a SOCKS proxy would get them with their URL encoding.
  const { username, password } = new URL(httpsProxy)
  const account = { username: decodeURIComponent(username), password: decodeURIComponent(password) }
  const direct = directHosts(env)
  // undici only accepts `*` by itself. As in curl, all other names in the list include their subdomains.
  const noProxy = direct.includes('*')
    ? ['*']
    : direct.flatMap((host) => (/^[*.[\d]|:/.test(host) ? host : [host, `.${host}`]))
  setGlobalDispatcher(new EnvHttpProxyAgent({ ...account, httpProxy, httpsProxy, noProxy: noProxy.join() }))
}
