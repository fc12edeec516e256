import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { HostError } from '../http/hostError.ts'
import { prepareRemoteHost, startRemoteHost, stopRemoteHost } from './remoteHost.ts'
import { createSshMachines } from './sshMachines.ts'

const cuts = vi.hoisted((): (() => void)[] => [])
const pauses = vi.hoisted((): number[] => [])
let isResponsive = true
vi.mock('node:timers/promises', () => ({
  setTimeout: (ms: number) => new Promise((resolve) => setImmediate(resolve, pauses.push(ms))),
}))
vi.mock('./remoteHost.ts', () => ({
  startRemoteHost: vi.fn(),
  prepareRemoteHost: vi.fn(),
  stopRemoteHost: vi.fn(),
}))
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
      check: async () => {},
      isResponsive: async () => isResponsive,
      get isOpen() {
        return isOpen
      },
    }
  },
}))

const remoteHost = { port: 7, credential: 'c' }

/** Connects to a simulated remote machine. */
async function machine() {
  cuts.length = 0
  pauses.length = 0
  isResponsive = true
  vi.mocked(startRemoteHost).mockReset().mockResolvedValueOnce(remoteHost)
  const dataDir = mkdtempSync(join(tmpdir(), 'quorvane-ssh-'))
  const machines = createSshMachines({ dataDir, appVersion: '2.0.0' })
  onTestFinished(() => {
    machines.close()
    rmSync(dataDir, { recursive: true })
  })
  const id = crypto.randomUUID()
  const connect = (options: { replacesHost?: boolean; isAutomatic?: boolean } = {}) =>
    machines.connect({ connection: { id, label: 'Oven', target: 'oven' }, ...options })
  await connect()
  return { connect, remove: () => machines.disconnect(id) }
}

it("keeps reconnecting after the user's own attempt to connect has failed", async () => {
  const { connect } = await machine()

  let fail = (_error: Error) => {}
  vi.mocked(startRemoteHost)
    .mockReturnValueOnce(new Promise((_resolve, reject) => (fail = reject)))
    .mockResolvedValue(remoteHost)
  cuts[0]!()
  await vi.waitFor(() => expect(startRemoteHost).toHaveBeenCalledTimes(2))
  const refused = expect(connect()).rejects.toThrow('No route')
  fail(new HostError(502, 'ssh_failed', 'No route'))
  await refused
  await vi.waitFor(() => expect(cuts).toHaveLength(2))
  expect(startRemoteHost).toHaveBeenCalledTimes(3)
})

it('reconnects once the user unlocks a key that was locked when the connection was lost', async () => {
  await machine()
  vi.mocked(startRemoteHost)
    .mockRejectedValueOnce(new HostError(401, 'ssh_login_refused', 'Load your key.'))
    .mockResolvedValue(remoteHost)
  cuts[0]!()
  await vi.waitFor(() => expect(cuts).toHaveLength(2))
  expect(pauses).toEqual([1000, 300_000])
})

it("doesn't reconnect by itself to a machine that refused the connection", async () => {
  const { connect } = await machine()
  await connect({ isAutomatic: true })
  expect(startRemoteHost).toHaveBeenCalledTimes(1)

  vi.mocked(startRemoteHost).mockRejectedValue(new HostError(403, 'ssh_host_key_refused', 'Another key.'))
  cuts[0]!()
  await vi.waitFor(() => expect(startRemoteHost).toHaveBeenCalledTimes(2))
  await expect(connect({ isAutomatic: true })).rejects.toThrow('Another key.')
  expect(startRemoteHost).toHaveBeenCalledTimes(2)
  vi.mocked(startRemoteHost).mockResolvedValue(remoteHost)
  await connect()
  expect(startRemoteHost).toHaveBeenCalledTimes(3)
})

it('opens a new tunnel when the old one no longer responds', async () => {
  const { connect } = await machine()
  vi.mocked(startRemoteHost).mockResolvedValue(remoteHost)
  isResponsive = false
  await connect()
  expect(cuts).toHaveLength(2)
})

it('cancels an update without stopping agents if the machine is removed during the upload', async () => {
  const { connect, remove } = await machine()
  let finish = () => {}
  vi.mocked(prepareRemoteHost).mockReturnValueOnce(new Promise((resolve) => (finish = resolve)))
  const refused = expect(connect({ replacesHost: true })).rejects.toThrow('was ended')
  remove()
  finish()
  await refused
  expect(stopRemoteHost).not.toHaveBeenCalled()
})
