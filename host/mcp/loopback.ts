import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { MAX_HEADER_SIZE } from '../http/maxHeaderSize.ts'

type Answer = (request: IncomingMessage, response: ServerResponse) => Promise<void>

/** A server that only this machine's programs reach, apart from the one that clients are paired with. It starts on first use. */
export type Loopback = {
  serve(path: string, answer: Answer): void
  /** All paths that nobody else serves. */
  serveOthers(answer: Answer): void
  /** Without a slash at the end. */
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
      // The caller hung up, or hears of the failure as a broken connection.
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
