import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { MAX_HEADER_SIZE } from '../http/maxHeaderSize.ts'

type Answer = (request: IncomingMessage, response: ServerResponse) => Promise<void>

/**
 * A server for this machine's programs only, separate from the one for paired clients. Starts on first use.
 */
export type Loopback = {
  serve(path: string, answer: Answer): void
  /** Sets the handler for all paths that weren't registered with `serve`. */
  serveOthers(answer: Answer): void
  /** Returns the address without a trailing slash. */
  address(): Promise<string>
  close(): Promise<void>
}

export function createLoopback(): Loopback {
  const answers = new Map<string, Answer>()
  let answerOthers: Answer = async (_request, response) => void response.writeHead(404).end()
  let listening: Promise<Server> | undefined

  async function listen(): Promise<Server> {
    const server = createServer({ maxHeaderSize: MAX_HEADER_SIZE }, (request, response) => {
      const [path = ''] = (request.url ?? '').split('?')
      const answer = answers.get(path) ?? answerOthers
      // If this fails, close the connection: a caller that still waits for the answer then notices the
      // failure.
      answer(request, response).catch(() => response.destroy())
    })
    await once(server.listen(0, '127.0.0.1'), 'listening')
    return server
  }

  return {
    serve: (path, answer) => void answers.set(path, answer),
    serveOthers: (answer) => void (answerOthers = answer),
    async address() {
      const { port } = (await (listening ??= listen())).address() as AddressInfo
      return `http://127.0.0.1:${port}`
    },
    async close() {
      const server = await listening
      server?.close().closeAllConnections()
    },
  }
}
