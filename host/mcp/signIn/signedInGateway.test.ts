import { once } from 'node:events'
import { createServer, request, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, expect, it } from 'vitest'
import { createLoopback } from '../loopback.ts'
import { createSignedInGateway } from './signedInGateway.ts'
import type { SignIns } from './signIns.ts'

const loopback = createLoopback()
const servers: Server[] = []
afterAll(async () => {
  for (const server of servers) server.close()
  await loopback.close()
})

/** Starts a server that answers with the token it gets. */
const startEcho = () => start(({ headers }, response) => void response.end(headers.authorization))

async function start(answer: RequestListener): Promise<string> {
  const server = createServer(answer)
  servers.push(server)
  // Port 0 lets the system pick a free port, which can be read only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return `127.0.0.1:${(server.address() as AddressInfo).port}`
}

it('sends the token only to the server that it belongs to, even if an agent names another', async () => {
  const [own, other] = await Promise.all([startEcho(), startEcho()])
  const signIns = { accessToken: async () => 'hush' } as unknown as SignIns
  const gateway = createSignedInGateway(loopback, signIns)
  const { url, headers } = await gateway.admit({ type: 'http', url: `http://${own}/mcp`, headers: {} })

  async function ask(path: string): Promise<string> {
    // `request` sends `path` as it stands, so a path such as `//host/mcp` or a full URL reaches
    // the gateway unaltered.
    const asked = request(url, { path, headers }).end()
    const [response] = (await once(asked, 'response')) as [AsyncIterable<Buffer>]
    const pieces: Buffer[] = []
    for await (const piece of response) pieces.push(piece)
    return Buffer.concat(pieces).toString()
  }
  expect(await ask('/mcp')).toBe('Bearer hush')
  // The gateway itself answers with an empty 404. The other server would have echoed a token, so
  // empty text means that it got none.
  expect(await ask(`//${other}/mcp`)).toBe('')
  expect(await ask(`http://${other}/mcp`)).toBe('')
})

it('sends messages through the gateway even if an SSE server gives a full URL for them', async () => {
  const server = await start(async ({ headers }, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    const events = `event: endpoint\ndata: http://${headers.host}/messages?session=1\n\ndata: http://${headers.host}/é\n\n`
    // Single bytes split the address, and also the two bytes of `é`, between chunks. The second
    // URL belongs to no `endpoint` event, so it has to stay complete.
    for (const byte of Buffer.from(events)) {
      response.write(Buffer.of(byte))
      await new Promise(setImmediate)
    }
    response.end()
  })
  const gateway = createSignedInGateway(loopback, { accessToken: async () => 'hush' } as unknown as SignIns)
  const { url, headers } = await gateway.admit({ type: 'sse', url: `http://${server}/sse`, headers: {} })
  const answer = await fetch(url, { headers })
  expect(await answer.text()).toBe(
    `event: endpoint\ndata: /messages?session=1\n\ndata: http://${server}/é\n\n`,
  )
})

it('requests uncompressed answers, whatever the agent accepts', async () => {
  const server = await start(({ headers }, response) => void response.end(headers['accept-encoding']))
  const gateway = createSignedInGateway(loopback, { accessToken: async () => 'hush' } as unknown as SignIns)
  const { url, headers } = await gateway.admit({ type: 'http', url: `http://${server}/mcp`, headers: {} })
  const answer = await fetch(url, { headers: { ...headers, 'accept-encoding': 'gzip, deflate, br, zstd' } })
  expect(await answer.text()).toBe('identity')
})
