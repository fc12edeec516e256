import type { WindowClient } from './workerScope.ts'

const PATIENCE_MS = 1000

/**
 * Sends a question from the service worker to an open page, and returns the answer. Returns an empty object
 * if the page is busy, asleep or doesn't belong to this app.
 */
export function askPage<Answer extends object>(
  page: WindowClient,
  question: { type: string } & Record<string, unknown>,
): Promise<Partial<Answer>> {
  const { port1, port2 } = new MessageChannel()
  return new Promise<Partial<Answer>>((resolve) => {
    const timer = setTimeout(() => resolve({}), PATIENCE_MS)
    port1.onmessage = ({ data }: MessageEvent<Partial<Answer> | null>) => {
      clearTimeout(timer)
      resolve(data ?? {})
    }
    page.postMessage(question, [port2])
  }).finally(() => port1.close())
}
