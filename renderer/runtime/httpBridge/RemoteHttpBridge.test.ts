/*
 * Runs the bridge against fake ports that record the frames posted to them and let a test play the
 * shell's side. `openBridge` wires up the facade, `send` starts a request, and `say` delivers a
 * frame to it. The tests cover flow control, failures reported by the shell, and the order in
 * which waiting requests get slots. Calls to `settle` let pending promise callbacks run before the
 * recorded frames or opened ports are examined.
 */
import { setImmediate as settle } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
import { HTTP_BRIDGE_WINDOW_BYTES, type HttpBridgeFacade } from '../../contracts/wire/httpBridge.ts'
import { RemoteHttpBridge } from './RemoteHttpBridge.ts'

/** Creates a bridge with a fake shell, which only opens the ports. */
function openBridge(maxConcurrent?: number) {
  let handOver: Parameters<HttpBridgeFacade['onRemoteHttpBridgePort']>[0]
  const opened: ReturnType<typeof createPort>[] = []
  const cancelRemoteHttpBridge = vi.fn(async () => undefined)
  const bridge = new RemoteHttpBridge(
    {
      remoteHttpBridgeVersion: 3,
      cancelRemoteHttpBridge,
      onRemoteHttpBridgePort(listener) {
        handOver = listener
        return () => undefined
      },
      async openRemoteHttpBridge({ requestId, url }) {
        opened.push(createPort(requestId, url))
        // The port arrives before the promise with the generation resolves, so the request must
        // already be registered when it is opened.
        handOver({ requestId, generation: 1 }, opened.at(-1)!)
        return { generation: 1 }
      },
    },
    maxConcurrent,
  )
  const send = (init: object = {}, path = '/api/x') =>
    bridge.fetch(`http://host${path}`, { method: 'POST', headers: {}, certFingerprint: null, ...init })
  return { send, opened, cancelRemoteHttpBridge }
}

function createPort(requestId: string, url: string) {
  const target = new EventTarget()
  const posted: { kind: string; bytes?: number; data?: Uint8Array }[] = []
  return {
    url,
    posted,
    addEventListener: (type: string, listener: unknown) =>
      target.addEventListener(type, listener as EventListener),
    start: () => undefined,
    close: () => undefined,
    postMessage: (frame: (typeof posted)[number]) => posted.push(frame),
    // The frame's own fields come last, so a test can override the envelope, for instance with
    // another generation.
    say: (frame: object) =>
      target.dispatchEvent(
        new MessageEvent('message', { data: { v: 3, requestId, generation: 1, ...frame } }),
      ),
    breakOff: () => target.dispatchEvent(new Event('close')),
  }
}

const head = { kind: 'head', status: 200, statusText: 'OK', headers: {} }

it('transfers data in both directions only as fast as the receiver reads it', async () => {
  const { send, opened } = openBridge()
  const answer = send({ body: 'hello' })
  await settle()
  const [port] = opened as [(typeof opened)[number]]
  // Empties the record, so each call returns only what was posted since the last one: a number of
  // bytes where there is one, otherwise the kind of frame.
  const told = () => port.posted.splice(0).map(({ kind, bytes, data }) => bytes ?? data?.length ?? kind)
  // The body has 5 bytes. The first grant lets 3 of them through. The second allows far more than
  // the remaining 2, so the upload also ends.
  port.say({ kind: 'upload-grant', bytes: 3 })
  await settle()
  expect(told()).toEqual([3])
  port.say({ kind: 'upload-grant', bytes: 100 })
  await vi.waitFor(() => expect(port.posted).toHaveLength(2))
  expect(told()).toEqual([2, 'upload-end'])

  port.say(head)
  const reader = (await answer).body!.getReader()
  await settle()
  expect(told()).toEqual([HTTP_BRIDGE_WINDOW_BYTES])
  port.say({ kind: 'chunk', data: new Uint8Array(10) })
  // Belongs to another generation and must be ignored: its 99 bytes never show up in what is
  // granted below.
  port.say({ kind: 'chunk', data: new Uint8Array(99), generation: 2 })
  await settle()
  // The 10 bytes are granted again only once the reader has taken them, so a slow reader holds
  // back the sender.
  expect(told()).toEqual([])
  await reader.read()
  await settle()
  expect(told()).toEqual([10])
  // The port closes without an `end` frame, so the unfinished body must fail instead of looking
  // complete.
  port.breakOff()
  await expect(reader.read()).rejects.toThrow('closed the request')
})

it.each([
  [
    'an invalid HTTP status',
    { ...head, status: 600 },
    { message: 'The remote HTTP bridge sent a malformed frame.' },
  ],
  ['an unknown field', { ...head, v: 2 }, { message: 'The remote HTTP bridge sent a malformed frame.' }],
  ['an end without a response', { kind: 'end' }, { message: 'The remote HTTP bridge closed the request.' }],
  [
    'an overloaded host',
    { kind: 'error', code: 'overloaded', message: 'busy' },
    { status: 429, requestMayHaveCommitted: false },
  ],
  [
    'an unexpected certificate',
    { kind: 'error', code: 'certificate_fingerprint_mismatch', message: '' },
    { code: 'certificate_fingerprint_mismatch' },
  ],
])('rejects the request if the bridge reports %s', async (_case, frame, error) => {
  const { send, opened } = openBridge()
  const answer = send()
  await settle()
  opened[0]!.say(frame)
  await expect(answer).rejects.toMatchObject(error)
})

it('reserves a slot for renewing tokens, and frees the slot of a cancelled request', async () => {
  const { send, opened, cancelRemoteHttpBridge } = openBridge(8)
  const [open, waiting] = [new AbortController(), new AbortController()]
  const first = send({ signal: open.signal })
  // With 8 slots, 1 is reserved (8 / 8), which leaves 7 for ordinary requests. The first request
  // and these 6 fill them, so the next two wait while the token request takes the eighth.
  for (let count = 0; count < 6; count++) void send()
  const turnedBack = send({ signal: waiting.signal }, '/api/never')
  void send({}, '/api/last')
  void send({}, '/oauth/token')
  await settle()
  const latest = () => opened.slice(7).map(({ url }) => new URL(url).pathname)
  expect(latest()).toEqual(['/oauth/token'])

  waiting.abort()
  open.abort()
  await Promise.all(
    [turnedBack, first].map((each) => expect(each).rejects.toMatchObject({ name: 'AbortError' })),
  )
  // Cancelling the first request left 7 active, which is still too many for an ordinary one.
  // Ending the token request brings it down to 6, and `/api/last` may start.
  opened[7]!.say(head)
  opened[7]!.say({ kind: 'end' })
  await settle()
  // The request that was still waiting for a slot was never opened, so only the other one is
  // cancelled in the shell.
  expect(cancelRemoteHttpBridge).toHaveBeenCalledOnce()
  expect(latest()).toEqual(['/oauth/token', '/api/last'])
})
