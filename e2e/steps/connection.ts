import type { AppWindow } from '../harness/appWindow.ts'

/** The page's sockets are learnt from what is sent on them from now on. The answer closes them all. */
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

/** From now on the host refuses a browser's present access token, as on the next day. */
export async function expireAccessToken({ page }: Pick<AppWindow, 'page'>): Promise<void> {
  let expired: string | undefined
  await page.route('**/api/**', (route) => {
    const headers = route.request().headers()
    expired ??= headers.authorization
    const isExpired = expired !== undefined && headers.authorization === expired
    return route.continue(isExpired ? { headers: { ...headers, authorization: 'Bearer expired' } } : {})
  })
}

/** The host acts on the next request that holds this text, and its answer gets lost. Not in a desktop window. */
export async function loseAnswerTo({ page }: Pick<AppWindow, 'page'>, text: string): Promise<void> {
  let isLost = false
  await page.route('**/api/**', async (route) => {
    if (isLost || !route.request().postData()?.includes(text)) return route.fallback()
    isLost = true
    await route.fetch()
    await route.abort()
  })
}
