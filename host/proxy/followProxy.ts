import { directHosts, type Environment, readProxy } from './proxyFor.ts'

/** For every `fetch` of this process from now on. */
export async function followProxy(env: Environment = process.env): Promise<void> {
  const httpProxy = readProxy(env, 'HTTP_PROXY')
  const httpsProxy = readProxy(env, 'HTTPS_PROXY') ?? httpProxy
  if (!httpsProxy) return
  const { EnvHttpProxyAgent, setGlobalDispatcher } = await import('undici')
  // A SOCKS proxy would get them as they are written in the address.
  const { username, password } = new URL(httpsProxy)
  const account = { username: decodeURIComponent(username), password: decodeURIComponent(password) }
  // As for curl, a name stands for all below it.
  const noProxy = directHosts(env).flatMap((host) => (/^[*.[\d]|:/.test(host) ? host : [host, `.${host}`]))
  setGlobalDispatcher(new EnvHttpProxyAgent({ ...account, httpProxy, httpsProxy, noProxy: noProxy.join() }))
}
