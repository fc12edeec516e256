import { once } from 'node:events'
import { createServer, type IncomingMessage, type OutgoingHttpHeaders, type ServerResponse } from 'node:http'
import { request as requestSecurely } from 'node:https'
import type { AddressInfo } from 'node:net'
import { pipeline } from 'node:stream'
import * as z from 'zod'
import { newSecret } from '../../host/http/secrets.ts'
import { nonEmpty } from '../../renderer/contracts/kit.ts'
import { PinnedAgent } from './pinnedAgent.ts'

export const FileRequestSchema = z.object({
  url: z.url({ protocol: /^https$/ }),
  certFingerprint: nonEmpty,
})

type RelayedFile = { url: string; agent: PinnedAgent }

/** How many addresses the server keeps before it removes the oldest. Users have fewer files open than that. */
const MAX_FILES = 500

/** The files by their path on this server. */
const files = new Map<string, RelayedFile>()
let starting: Promise<string> | undefined

/**
 * Returns an address on this machine for one file of a host that signs its own certificate. Players, the PDF
 * viewer and downloads don't accept such certificates. The address contains a secret, since other programs and
 * websites can reach this server, too.
 */
export async function relayFile({
  url,
  certFingerprint,
}: z.infer<typeof FileRequestSchema>): Promise<string> {
  const origin = await (starting ??= start())
  const path = `/${newSecret()}`
  files.set(path, { url, agent: new PinnedAgent(certFingerprint) })
  const [oldest] = files.keys()
  if (files.size > MAX_FILES && oldest) files.delete(oldest)
  return origin + path
}

async function start(): Promise<string> {
  const server = createServer((request, response) => {
    const file = files.get(request.url ?? '')
    if (file && (request.method === 'GET' || request.method === 'HEAD')) relay(file, request, response)
    else response.writeHead(404).end()
  })
  server.unref() // It has nothing to save, so it needn't keep the shell running.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

function relay({ url, agent }: RelayedFile, request: IncomingMessage, response: ServerResponse): void {
  // Players request parts of a file. Other headers, such as cookies, aren't meant for the host.
  const { range } = request.headers
  const { method } = request
  const asked = requestSecurely(url, { agent, method, headers: { ...(range && { range }) } })
  asked.once('response', (answer) => {
    response.writeHead(answer.statusCode ?? 502, headersOfFile(answer))
    pipeline(answer, response, () => undefined)
  })
  asked.once('error', () => (response.headersSent ? response.destroy() : response.writeHead(502).end()))
  // The user may jump to another part of a video, or close it.
  response.once('close', () => asked.destroy())
  asked.end()
}

const PASSED_ON = [
  'accept-ranges',
  'content-disposition',
  'content-length',
  'content-range',
  'content-type',
] as const

/**
 * The host is on another machine, but its answer appears under an address of this one. So it must not set
 * cookies there, or run scripts if it sends a page. The PDF viewer doesn't work in a sandbox.
 */
function headersOfFile({ headers }: IncomingMessage): OutgoingHttpHeaders {
  const isPdf = headers['content-type'] === 'application/pdf'
  return {
    ...Object.fromEntries(PASSED_ON.flatMap((name) => (headers[name] ? [[name, headers[name]]] : []))),
    'x-content-type-options': 'nosniff',
    ...(!isPdf && { 'content-security-policy': 'sandbox' }),
  }
}
