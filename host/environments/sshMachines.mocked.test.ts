import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { HostError } from '../http/hostError.ts'
import { startFarHost } from './farHost.ts'
import { createSshMachines } from './sshMachines.ts'

const cuts = vi.hoisted((): (() => void)[] => [])
vi.mock('node:timers/promises', () => ({ setTimeout: () => new Promise((resolve) => setImmediate(resolve)) }))
vi.mock('./farHost.ts', () => ({ startFarHost: vi.fn(), prepareFarHost: vi.fn(), stopFarHost: vi.fn() }))
vi.mock('./tunnel.ts', () => ({
  openTunnel: async (_to: unknown, remotePort: number) => {
    let isOpen = true
    const ended = new Promise<void>((resolve) => {
      cuts.push(() => {
        isOpen = false
        resolve()
      })
    })
    return {
      localPort: 1000 + cuts.length,
      remotePort,
      ended,
      close: cuts.at(-1),
      get isOpen() {
        return isOpen
      },
    }
  },
}))

it('makes one attempt at a time, and goes on by itself after one that the user asked for has failed', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'quorvane-ssh-'))
  onTestFinished(() => rmSync(dataDir, { recursive: true }))
  const machines = createSshMachines({ dataDir, appVersion: '2.0.0' })
  const id = crypto.randomUUID()
  const connect = () => machines.connect({ connection: { id, label: 'Oven', target: 'oven' } })
  const farHost = { port: 7, credential: 'c' }
  vi.mocked(startFarHost).mockResolvedValueOnce(farHost)
  await connect()

  let fail = (_error: Error) => {}
  vi.mocked(startFarHost)
    .mockReturnValueOnce(new Promise((_resolve, reject) => (fail = reject)))
    .mockResolvedValue(farHost)
  cuts[0]!()
  await vi.waitFor(() => expect(startFarHost).toHaveBeenCalledTimes(2))
  const refused = expect(connect()).rejects.toThrow('No route')
  fail(new HostError(502, 'ssh_failed', 'No route'))
  await refused
  await vi.waitFor(() => expect(cuts).toHaveLength(2))
  expect(startFarHost).toHaveBeenCalledTimes(3)
  machines.close()
})
