import { request } from 'node:http'

const PATIENCE_MS = 700

/** Whether a port of this machine serves pages; nothing when it said nothing in time. */
export function answersHttp(host: string, port: number): Promise<boolean | undefined> {
  return new Promise((resolve) => {
    const ask = request({ host, port, method: 'HEAD', path: '/', timeout: PATIENCE_MS, agent: false })
    ask
      .on('response', (response) => {
        response.resume()
        resolve(true)
      })
      .on('timeout', () => {
        resolve(undefined)
        ask.destroy()
      })
      // Also an answer that is no HTTP, and a connection that is closed without one.
      .on('error', () => resolve(false))
      .end()
  })
}
