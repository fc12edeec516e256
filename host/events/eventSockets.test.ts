import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { WebSocket } from 'ws'
import { HOME_PROJECT_ID } from '../../renderer/contracts/records/projects/project.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostSocketFrameOf } from '../../renderer/contracts/wire/frames.ts'
import { PAIRING_LINK_KEYS } from '../../renderer/contracts/wire/names.ts'
import type { PassThrough } from '../hostModule.ts'
import { startHost } from '../startHost.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'
import { createTestClient, type TestSocket } from '../testing/testClient.ts'

let host: TestHost
beforeAll(async () => {
  host = await startTestHost()
  await createThread('first')
})
afterAll(() => host.stop())

async function createThread(title: string): Promise<string> {
  const threadId = randomUUID()
  const command = {
    kind: 'create',
    projectId: HOME_PROJECT_ID,
    agentKind: 'none',
    config: { model: 'm' },
    title,
  }
  await host.client.post(`/api/threads/${threadId}/command`, command)
  return threadId
}

const readTitles = async () => {
  const snapshot = await host.client.get<{ threads: Thread[]; snapshotSeq: number; snapshotEpoch: string }>(
    '/api/snapshot',
  )
  return { ...snapshot, titles: snapshot.threads.map(({ title }) => title) }
}

/**
 * Follows the threads' titles as a client does: reads a snapshot, applies events without gaps, and reads a
 * new snapshot when the host requires it.
 */
class Follower {
  seq = 0
  epoch = ''
  titles: string[] = []
  socket: TestSocket | undefined
  #isStale = true

  async connect(): Promise<void> {
    if (this.epoch === '') await this.#readAgain()
    this.socket = await host.client.connect({ seq: String(this.seq), epoch: this.epoch })
  }

  /** Applies all events up to the host's current state, even after a resync. */
  async catchUp(): Promise<void> {
    const { snapshotSeq } = await readTitles()
    const frames = this.socket!.frames
    const last = await this.socket!.next(
      (frame) =>
        (frame.type === 'event' && frame.seq >= snapshotSeq) ||
        frame.type === 'resync-required' ||
        (frame.type === 'ready' && frame.seq === this.seq && frame.epoch === this.epoch),
    )
    for (const frame of frames.slice(0, frames.indexOf(last) + 1)) {
      if (frame.type === 'resync-required') {
        this.seq = frame.seq
        this.#isStale = true
      } else if (frame.type === 'event' && frame.seq > this.seq) {
        expect(frame.seq).toBe(this.seq + 1)
        this.seq = frame.seq
        this.#isStale = true
      } else if (frame.type === 'ready') this.epoch = frame.epoch ?? ''
    }
    if (this.#isStale) await this.#readAgain()
  }

  async #readAgain(): Promise<void> {
    const { titles, snapshotSeq, snapshotEpoch } = await readTitles()
    Object.assign(this, { titles, seq: snapshotSeq, epoch: snapshotEpoch })
    this.#isStale = false
  }
}

it.each<[string, (follower: Follower) => void | Promise<void>]>([
  ['was offline for a while', () => undefined],
  ['reconnects with event number 0', (follower) => void Object.assign(follower, { seq: 0 })],
  [
    'reconnects with an event number that is too high',
    (follower) => void Object.assign(follower, { seq: follower.seq + 1000 }),
  ],
  [
    'reconnects without a valid event number',
    (follower) => void Object.assign(follower, { seq: Number.NaN }),
  ],
  ['reconnects after the host was restarted', () => host.restart()],
  ['reconnects with an unknown epoch', (follower) => void Object.assign(follower, { epoch: 'other' })],
])('updates a client that %s', async (_name, misbehave) => {
  const follower = new Follower()
  await follower.connect()
  await follower.socket!.close()
  await createThread(randomUUID())
  await createThread(randomUUID())
  await misbehave(follower)
  await follower.connect()
  await follower.catchUp()
  expect(follower.titles).toEqual((await readTitles()).titles)
  await follower.socket!.close()
})

it('sends a client only the events that it missed, without a resync', async () => {
  const { snapshotSeq, snapshotEpoch } = await readTitles()
  await createThread('missed')
  const socket = await host.client.connect({ seq: String(snapshotSeq), epoch: snapshotEpoch })
  await socket.next((frame) => frame.type === 'event')
  // The host also sends events about the agents that it detects, so ignore all frames after the first two.
  expect(socket.frames.slice(0, 2).map(({ type }) => type)).toEqual(['ready', 'event'])
  await socket.close()
})

it("numbers a client's events without gaps, even if it doesn't follow every thread", async () => {
  const threadId = await createThread('unfollowed')
  const socket = await host.client.connect({ threads: 'another' })
  const start = {
    kind: 'start',
    projectId: HOME_PROJECT_ID,
    agentKind: 'none',
    config: { model: 'm' },
    prompt: 'Hi',
  }
  await host.client.post(`/api/threads/${threadId}/command`, start)
  const isAboutThread = (frame: { type: string }): frame is HostSocketFrameOf<'event'> =>
    frame.type === 'event' && 'omittedRuntimeThreadIds' in frame
  const withheld = await socket.next(isAboutThread)
  expect(withheld).toMatchObject({ event: { batches: [] }, omittedRuntimeThreadIds: [threadId] })
  const numbers = socket.frames.flatMap((frame) => (frame.type === 'event' ? [frame.seq] : []))
  expect(numbers).toEqual(numbers.map((_number, index) => numbers[0]! + index))

  socket.send({ type: 'thread-item-interests', threadIds: [threadId] })
  socket.send({ type: 'ping', id: 'p' })
  await socket.next((frame) => frame.type === 'pong')
  await host.client.post(`/api/threads/${threadId}/command`, { ...start, kind: 'start', prompt: 'Again' })
  await socket.next((frame) => frame.type === 'event' && JSON.stringify(frame).includes('Again'))
  await socket.close()
})

it('accepts a ticket for a connection only once', async () => {
  const { ticket } = await host.client.post<{ ticket: string }>('/api/auth/websocket-ticket')
  const first = await host.client.connect({ ticket })
  await expect(host.client.connect({ ticket })).rejects.toThrow('401')
  await first.close()
})

it('closes the connection of a device that no longer responds, and no other', async () => {
  const { ticket } = await host.client.post<{ ticket: string }>('/api/auth/websocket-ticket')
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  try {
    const present = await host.client.connect()
    const gone = new WebSocket(`${host.address.replace('http', 'ws')}/ws?ticket=${ticket}`, {
      autoPong: false,
    })
    await once(gone, 'open')
    const closed = once(gone, 'close')
    for (let minute = 0; minute < 5; minute += 0.5) {
      vi.advanceTimersByTime(30_000)
      present.send({ type: 'ping', id: `${minute}` })
      await present.next((frame) => frame.type === 'pong' && frame.id === `${minute}`)
    }
    await closed
    await present.close()
  } finally {
    vi.useRealTimers()
  }
})

it('considers a page asleep when it sends nothing, even if its browser still answers', async () => {
  let isAwake: (() => Promise<boolean>) | undefined
  const dataDir = mkdtempSync(join(tmpdir(), 'quorvane-asleep-'))
  const options = { dataDir, port: 0, clientDir: dataDir, appVersion: '0', log: () => undefined }
  const sleepless = await startHost({
    ...options,
    modules: [() => ({ sessionConnected: (_id, ask) => void (isAwake = ask) })],
  })
  const token = new URLSearchParams(new URL(sleepless.pairingLink()).hash.slice(1)).get(
    PAIRING_LINK_KEYS.token,
  )
  const socket = await (await createTestClient(sleepless.address, token!)).connect()
  vi.useFakeTimers({ toFake: ['Date'] })
  try {
    expect(await isAwake!()).toBe(true)
    vi.setSystemTime(Date.now() + 5 * 60_000)
    expect(await isAwake!()).toBe(false)
    socket.send({ type: 'ping', id: 'awake' })
    await socket.next((frame) => frame.type === 'pong')
    expect(await isAwake!()).toBe(true)
  } finally {
    vi.useRealTimers()
  }
  await socket.close()
  await sleepless.close()
  rmSync(dataDir, { recursive: true })
})

it('closes the connection completely after refusing a client', async () => {
  const { hostname, port } = new URL(host.address)
  const stranger = connect({ host: hostname, port: Number(port), allowHalfOpen: true })
  const closed = new Promise((resolve) => stranger.once('close', resolve).on('error', () => undefined))
  stranger.write(`GET /ws HTTP/1.1\r\nhost: ${hostname}\r\nconnection: upgrade\r\nupgrade: websocket\r\n\r\n`)
  await once(stranger.resume(), 'end')
  // The host must close the whole connection, and not only its own side. Otherwise, it would go on accepting
  // this data, and the socket would never close.
  const timer = setInterval(() => stranger.write('more'), 10)
  await closed
  clearInterval(timer)
})

it('can shut down while a client is connected to another host through it', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'quorvane-passing-'))
  const passThrough: PassThrough = {
    claims: (path) => path === '/api/elsewhere',
    answer: () => Promise.resolve(),
    upgrade: async (_request, stream) => void stream.write('HTTP/1.1 101 Switching Protocols\r\n\r\n'),
  }
  const options = { dataDir, port: 0, clientDir: dataDir, appVersion: '0', log: () => undefined }
  const passing = await startHost({ ...options, modules: [() => ({ passThrough })] })
  const { hostname, port } = new URL(passing.address)
  const client = connect({ host: hostname, port: Number(port) }).on('error', () => undefined)
  client.write(
    `GET /api/elsewhere HTTP/1.1\r\nhost: ${hostname}\r\nconnection: upgrade\r\nupgrade: websocket\r\n\r\n`,
  )
  await once(client, 'data')
  await passing.close()
  rmSync(dataDir, { recursive: true })
})

it('limits the number of sockets per client', async () => {
  const viewer = await host.pair(['session:read'])
  const opened = await Promise.allSettled(Array.from({ length: 70 }, () => viewer.connect()))
  expect(opened.filter(({ status }) => status === 'fulfilled')).toHaveLength(64)
  for (const each of opened) if (each.status === 'fulfilled') await each.value.close()
})
