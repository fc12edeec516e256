import http from 'node:http'
import https from 'node:https'
import { httpAgentFor } from '../../host/proxy/httpAgentFor.ts'

type Request = {
  url: string
  method: 'POST' | 'DELETE'
  headers: Readonly<Record<string, string>>
  body?: string
  signal?: AbortSignal | undefined
  /** Aborts after this time without data. */
  idleMs?: number
}
export type Answer = { status: number; contentType: string; sessionId: string | undefined; body: string }

/** Sends a request on a new connection, because the MCP server may have closed an idle one. */
export function postToServer({ url, method, headers, body, signal, idleMs }: Request): Promise<Answer> {
  const { request } = url.startsWith('https:') ? https : http
  return new Promise((resolve, reject) => {
    const asked = request(url, { method, headers, agent: httpAgentFor(url), signal }, (response) => {
      const pieces: Buffer[] = []
      // Ignore errors here, because they are reported when the response closes.
      response.on('data', (piece: Buffer) => pieces.push(piece)).on('error', () => undefined)
      response.on('close', () => {
        if (!response.complete) return reject(new Error('MCP server response was interrupted'))
        const { 'content-type': contentType = '', 'mcp-session-id': session } = response.headers
        resolve({
          status: response.statusCode ?? 0,
          contentType,
          sessionId: [session].flat()[0],
          body: Buffer.concat(pieces).toString('utf8'),
        })
      })
    })
    asked.on('error', reject)
    if (idleMs !== undefined) asked.setTimeout(idleMs, () => asked.destroy())
    asked.end(body)
  })
}
