import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'

export type TestRequest = {
  /** The method and path of a request, such as `GET /api/threads?limit=5`. */
  line: string
  headers: IncomingMessage['headers']
  body: unknown
}

export type TestAnswer = { status?: number; headers?: Record<string, string>; json?: unknown; text?: string }

/** Returns the answer, or undefined after handling the response itself. */
export type TestHandler = (
  request: TestRequest,
  response: ServerResponse,
) => TestAnswer | undefined | void | Promise<TestAnswer | undefined | void>

/** Starts a real server for one test. It records every request. */
export async function startTestHost(
  handle: TestHandler,
): Promise<{ endpoint: string; requests: TestRequest[] }> {
  const requests: TestRequest[] = []
  const server = createServer((incoming, response) => {
    const answer = async () => {
      const request = {
        line: `${incoming.method} ${incoming.url}`,
        headers: incoming.headers,
        body: await readBody(incoming),
      }
      requests.push(request)
      const { status = 200, headers = {}, json, text } = (await handle(request, response)) ?? { status: 0 }
      if (status === 0) return
      const isJson = text === undefined
      response.writeHead(status, { ...(isJson && { 'content-type': 'application/json' }), ...headers })
      response.end(text ?? JSON.stringify(json ?? {}))
    }
    answer().catch((error: unknown) => response.destroy(error as Error))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return { endpoint: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests }
}

async function readBody(incoming: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = []
  for await (const chunk of incoming) chunks.push(chunk as Buffer)
  const bytes = Buffer.concat(chunks)
  if (incoming.headers['content-type'] !== 'application/json') return bytes.toString()
  return JSON.parse(bytes.toString())
}

/**
 * Creates a handler that selects the answer by method and path, ignoring the query. Other requests get a 404.
 */
export function routes(table: Record<string, TestAnswer | TestHandler>): TestHandler {
  return (request, response) => {
    const route = table[request.line.split('?', 1)[0] ?? '']
    if (!route) return { status: 404, json: { error: { code: 'not_found', message: 'No such route.' } } }
    return typeof route === 'function' ? route(request, response) : route
  }
}
