import { once } from 'node:events'
import { createServer, request, type Server } from 'node:http'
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

/** Answers with the token that it gets. */
async function startEcho(): Promise<string> {
  const server = createServer(({ headers }, response) => response.end(headers.authorization))
  servers.push(server)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return `127.0.0.1:${(server.address() as AddressInfo).port}`
}

it('takes the token to the server that it is for, and to no other that an agent names', async () => {
  const [own, other] = await Promise.all([startEcho(), startEcho()])
  const signIns = { accessToken: async () => 'hush' } as unknown as SignIns
  const gateway = createSignedInGateway(loopback, signIns)
  const { url, headers } = await gateway.admit({ type: 'http', url: `http://${own}/mcp`, headers: {} })

  async function ask(path: string): Promise<string> {
    const asked = request(url, { path, headers }).end()
    const [response] = (await once(asked, 'response')) as [AsyncIterable<Buffer>]
    const pieces: Buffer[] = []
    for await (const piece of response) pieces.push(piece)
    return Buffer.concat(pieces).toString()
  }
  expect(await ask('/mcp')).toBe('Bearer hush')
  expect(await ask(`//${other}/mcp`)).toBe('')
  expect(await ask(`http://${other}/mcp`)).toBe('')
})
