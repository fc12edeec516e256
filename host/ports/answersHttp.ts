import { request } from 'node:http'

const PATIENCE_MS = 700

/** Returns whether a port of this machine serves web pages, or undefined if it didn't answer in time. */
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
      // This event is also sent if the answer isn't HTTP, or the connection is closed without one.
      .on('error', () => resolve(false))
      .end()
  })
}
