import type { AppWindow } from '../harness/appWindow.ts'

/** Collects the page's WebSockets as they send messages, and returns a function that closes them all. */
export async function holdSockets({ page }: Pick<AppWindow, 'page'>): Promise<() => Promise<void>> {
  const sockets = await page.evaluateHandle(() => {
    const used = new Set<WebSocket>()
    // oxlint-disable-next-line typescript/unbound-method -- It is called on each socket below.
    const { send } = WebSocket.prototype
    WebSocket.prototype.send = function (data) {
      used.add(this)
      send.call(this, data)
    }
    return used
  })
  return () =>
    sockets.evaluate(async (used) => {
      const open = [...used].filter(({ readyState }) => readyState === WebSocket.OPEN)
      if (open.length === 0) throw new Error('The page has used no socket.')
      const closed = open.map((socket) => new Promise((done) => socket.addEventListener('close', done)))
      for (const socket of open) socket.close()
      await Promise.all(closed)
    })
}

/** Makes the host refuse the browser's current access token from now on, as if it had expired. */
export async function expireAccessToken({ page }: Pick<AppWindow, 'page'>): Promise<void> {
  let expired: string | undefined
  await page.route('**/api/**', (route) => {
    const headers = route.request().headers()
    expired ??= headers.authorization
    const isExpired = expired !== undefined && headers.authorization === expired
    return route.continue(isExpired ? { headers: { ...headers, authorization: 'Bearer expired' } } : {})
  })
}

/**
 * Lets the host handle the next request that contains this text, but drops the host's answer. Doesn't work in
 * a desktop window.
 */
export async function loseAnswerTo({ page }: Pick<AppWindow, 'page'>, text: string): Promise<void> {
  let isLost = false
  await page.route('**/api/**', async (route) => {
    if (isLost || !route.request().postData()?.includes(text)) return route.fallback()
    isLost = true
    await route.fetch()
    await route.abort()
  })
}
