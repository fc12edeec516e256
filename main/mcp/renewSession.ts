import type { FetchLike } from '@modelcontextprotocol/client'

const SESSION = 'mcp-session-id'

/**
 * Starts a new session if the server no longer knows the old one. A restarted server refuses all requests
 * with its old sessions. The MCP library doesn't handle that, and every further call would fail.
 */
export function renewSession(ask: FetchLike): FetchLike {
  let beginning: Parameters<FetchLike> | undefined
  /**
   * The id of the current session. The MCP library keeps sending the id of the first session, so replace it
   * with this one.
   */
  let current: string | undefined
  let renewal: Promise<void> | undefined

  async function begin(url: string | URL, init: RequestInit | undefined): Promise<Response> {
    const response = await ask(url, init)
    const session = response.headers.get(SESSION)
    if (session === null) return response
    beginning = [url, init]
    current = session
    return response
  }

  async function beginAgain([url, init]: Parameters<FetchLike>): Promise<void> {
    const begun = await ask(url, init)
    const session = begun.headers.get(SESSION)
    await begun.text()
    if (session === null) return
    const body = JSON.stringify({ jsonrpc: '2.0', method: 'notifications/initialized' })
    const told = await ask(url, { ...init, headers: within(session, init), body })
    await told.text()
    current = session
  }

  return async (url, init) => {
    if (!new Headers(init?.headers).has(SESSION) || !beginning || current === undefined)
      return begin(url, init)
    const session = current
    const response = await ask(url, { ...init, headers: within(session, init) })
    // Many MCP servers only support `POST`, and answer other methods with the same error as for an unknown
    // session. So only check the answers to `POST`.
    if (init?.method !== 'POST' || !(await isForgotten(response))) return response
    if (session === current) await (renewal ??= beginAgain(beginning).finally(() => (renewal = undefined)))
    if (session === current) return response
    await response.body?.cancel()
    return ask(url, { ...init, headers: within(current, init) })
  }
}

function within(session: string, init: RequestInit | undefined): Headers {
  const headers = new Headers(init?.headers)
  headers.set(SESSION, session)
  return headers
}

/**
 * Whether the MCP server no longer knows the session. Many servers, including the protocol's own examples,
 * say so only in the text of their answer.
 */
async function isForgotten(response: Response): Promise<boolean> {
  if (response.status !== 400) return response.status === 404
  return /session/i.test(await response.clone().text())
}
