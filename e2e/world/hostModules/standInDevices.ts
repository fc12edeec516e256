import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type WebSocket, WebSocketServer } from 'ws'
import * as z from 'zod'
import type { CreateHostModule } from '../../../host/hostModule.ts'
import { HostError, notFound } from '../../../host/http/hostError.ts'
import { get, post } from '../../../host/http/route.ts'
import { requestUrl } from '../../../host/http/requestUrl.ts'
import {
  DeviceActionRequestSchema,
  DeviceAttachRequestSchema,
  type DeviceControlState,
  type DeviceEntry,
  type DevicePreview,
  type DeviceSession,
} from '../../../renderer/contracts/records/hosts/device.ts'
import {
  PREVIEW_TAGS,
  PreviewCreditSchema,
  PreviewInputFrameSchema,
  PreviewInputSchema,
} from '../../../renderer/contracts/wire/devicePreview.ts'

const ALL_CONTROLS = [
  'read',
  'powerOff',
  'openUrl',
  'launchApp',
  'permission',
  'appearance',
  'textSize',
  'orientation',
  'reduceMotion',
  'network',
  'location',
]
const able = { input: true, accessibility: true }
const DEVICES: readonly DeviceEntry[] = [
  {
    ...able,
    id: 'duo',
    name: 'iPhone Duo',
    platform: 'ios',
    state: 'running',
    foldable: true,
    controls: { actions: ['fold', ...ALL_CONTROLS] },
  },
  {
    ...able,
    id: 'pixel',
    name: 'Pixel 8',
    platform: 'android',
    state: 'running',
    controls: { actions: ALL_CONTROLS },
  },
  { ...able, id: 'tablet', name: 'Pixel Tablet', platform: 'android', state: 'stopped' },
]

const FRAME_MS = 66
const STARTS_IN_MS = 1500

type Held = DeviceSession & { threadId: string }

/**
 * How live pictures fail. `lost` ends the device session, `nonsense` sends invalid video, and `foreign` a
 * codec profile that no browser supports.
 */
export type Fault = 'unsupported' | 'broken' | 'lost' | 'cut' | 'silent' | 'nonsense' | 'foreign'

/**
 * Replaces the host's devices by fake ones with a live picture. The environment variable STAND_IN_DEVICES has
 * the path of their folder. They play the recording there in a loop, and log what they receive to
 * `devices.log`. To make live pictures fail, write the kind of fault to the file `fault` in the same folder.
 */
export const createStandInDevices: CreateHostModule = () => {
  const folder = process.env.STAND_IN_DEVICES!
  const log = (entry: object) => appendFileSync(join(folder, 'devices.log'), `${JSON.stringify(entry)}\n`)
  const hasFault = (name: Fault) =>
    existsSync(join(folder, 'fault')) && readFileSync(join(folder, 'fault'), 'utf8') === name
  const devices = DEVICES.map((device) => ({ ...device }))
  const sessions = new Map<string, Held>()
  const previews = new Map<string, DevicePreview>()
  const tickets = new Map<string, { preview: DevicePreview; channel: string }>()
  let controls: DeviceControlState = {
    activeDisplay: 'inner',
    hingeAngle: 180,
    appearance: 'light',
    fontScale: 1,
    reduceMotion: false,
    networkEnabled: true,
  }

  const inventory = () => ({
    generation: 1,
    platforms: [
      { platform: 'ios', status: 'ready', foldableRuntimeAvailable: true, foldableDeviceExists: true },
      { platform: 'android', status: 'ready' },
    ],
    devices,
  })
  function sessionOf({ threadId, sessionId }: { threadId: string; sessionId: string }): Held {
    const session = sessions.get(sessionId)
    if (session?.threadId === threadId) return session
    throw notFound('This device session has ended.')
  }
  function previewOf(session: Held, { previewId }: { previewId: string }): DevicePreview {
    const preview = previews.get(previewId)
    if (preview?.sessionId === session.id) return preview
    throw notFound('This preview has ended.')
  }

  const sockets = new WebSocketServer({ noServer: true })
  function serve(socket: WebSocket, { preview, channel }: { preview: DevicePreview; channel: string }) {
    const credit = { bytes: 0, packets: 0 }
    const records = channel === 'ios' || hasFault('silent') ? [] : recordsOf(join(folder, 'video.bin'))
    if (hasFault('nonsense')) records.unshift(Buffer.from([0, 0, 0, 2, 9, 9]))
    if (hasFault('foreign')) {
      // Replace the bytes that name the video's codec profile, so that no browser can play it.
      for (const record of records) if (record[4] === PREVIEW_TAGS.format) record.fill(0xee, 6, 9)
    }
    const loopStart = records.findIndex((record) => record[4] === PREVIEW_TAGS.keyFrame)
    let next = 0
    const timer = setInterval(() => {
      while (records.length > 0) {
        const record = records[next]!
        if (credit.packets < 1 || credit.bytes < record.length) return
        credit.packets -= 1
        credit.bytes -= record.length
        socket.send(record)
        next = next + 1 < records.length ? next + 1 : loopStart
        if (record[4]! >= PREVIEW_TAGS.keyFrame) return
      }
    }, FRAME_MS)
    socket.on('close', () => clearInterval(timer))
    if (channel !== 'ios-video') socket.send('{"type":"device-preview-geometry","epoch":1}')
    socket.on('message', (data) => {
      const message: unknown = JSON.parse((data as Buffer).toString('utf8'))
      const granted = PreviewCreditSchema.safeParse(message).data
      if (granted) {
        credit.bytes += granted.bytes
        credit.packets += granted.packets
        return
      }
      const input = PreviewInputSchema.parse(JSON.parse(PreviewInputFrameSchema.parse(message).data))
      log({ device: preview.clientDeviceId, ...input })
      if (input.type === 'reset-video') next = loopStart
    })
  }

  const path = '/api/threads/:threadId/devices/:sessionId'
  const PreviewIdSchema = z.looseObject({ previewId: z.string(), channel: z.string().optional() })
  return {
    capabilities: { deviceWorkspace: { versions: [1] }, deviceLivePreview: { versions: [1] } },
    routes: [
      get('/api/devices', 'session:read', inventory),
      post(
        '/api/threads/:threadId/devices',
        'session:operate',
        '64 KB',
        DeviceAttachRequestSchema,
        (call) => {
          const { deviceId, access, generation } = call.body
          const device = devices.find(({ id }) => id === deviceId)!
          const session = { id: randomUUID(), access, generation, device, threadId: call.params.threadId }
          sessions.set(session.id, session)
          return session
        },
      ),
      post('/api/threads/:threadId/devices/adopt', 'session:operate', '64 KB', z.unknown(), () => ({})),
      get(`${path}/frame`, 'session:operate', ({ params }) => {
        sessionOf(params)
        const base64 = readFileSync(join(folder, 'still.jpg')).toString('base64')
        return { id: randomUUID(), mimeType: 'image/jpeg', base64 }
      }),
      get(`${path}/accessibility`, 'session:operate', () => ({ text: 'Button "Order" (clickable)' })),
      post(`${path}/actions`, 'session:operate', '64 KB', DeviceActionRequestSchema, ({ params, body }) => {
        const session = sessionOf(params)
        log({ device: session.device.id, ...body })
        if (body.kind === 'start') {
          session.device.state = 'starting'
          setTimeout(() => (session.device.state = 'running'), STARTS_IN_MS)
        }
        if (body.kind === 'text' && body.text === 'fail') {
          throw new HostError(502, 'device_failed', 'The device did not answer.')
        }
        if (body.kind !== 'control') return {}
        const { control } = body
        if (control.type === 'fold') {
          controls = {
            ...controls,
            hingeAngle: control.angle,
            activeDisplay: control.angle === 0 ? 'outer' : 'inner',
          }
        }
        if (control.type === 'appearance') controls = { ...controls, appearance: control.value }
        return { controls }
      }),
      post(`${path}/detach`, 'session:operate', '64 KB', z.unknown(), ({ params }) => {
        sessions.delete(sessionOf(params).id)
      }),
      post(`${path}/preview`, 'session:operate', '64 KB', z.unknown(), ({ params }) => {
        const { id, generation, access, device } = sessionOf(params)
        if (hasFault('unsupported')) throw new HostError(501, 'unsupported', 'There are no live pictures.')
        if (hasFault('broken')) throw new HostError(503, 'broken', 'The simulator did not answer.')
        const preview = {
          id: randomUUID(),
          sessionId: id,
          generation,
          platform: device.platform,
          clientDeviceId: device.id,
          access,
        }
        previews.set(preview.id, preview)
        return preview
      }),
      post(`${path}/preview/renew`, 'session:operate', '64 KB', PreviewIdSchema, ({ params, body }) => {
        if (hasFault('lost')) sessions.delete(sessionOf(params).id)
        return previewOf(sessionOf(params), body)
      }),
      // Closing a preview doesn't look up the device session, which may have ended before its preview.
      post(`${path}/preview/close`, 'session:operate', '64 KB', PreviewIdSchema, ({ body }) => {
        previews.delete(body.previewId)
      }),
      post(
        `${path}/preview/websocket-ticket`,
        'session:operate',
        '64 KB',
        PreviewIdSchema,
        ({ params, body }) => {
          const ticket = randomUUID()
          tickets.set(ticket, { preview: previewOf(sessionOf(params), body), channel: body.channel ?? '' })
          return { ticket, expiresAt: Date.now() + 10_000 }
        },
      ),
    ],
    passThrough: {
      claims: (asked) => /^\/api\/threads\/[^/]+\/devices\/[^/]+\/preview\/vendor\/.*ws$/.test(asked),
      async answer(_request, response) {
        response.writeHead(404).end()
      },
      async upgrade(request, stream, head) {
        const ticket = requestUrl(request).searchParams.get('ticket') ?? ''
        const found = tickets.get(ticket)
        tickets.delete(ticket)
        if (!found || hasFault('cut')) return void stream.destroy()
        sockets.handleUpgrade(request, stream, head, (socket) => serve(socket, found))
      },
    },
    close: () => sockets.close(),
  }
}

/** Splits the recording into records. Each keeps its length prefix, which is sent along. */
function recordsOf(path: string): Buffer[] {
  const bytes = readFileSync(path)
  const records: Buffer[] = []
  for (let at = 0; at < bytes.length;) {
    const end = at + 4 + bytes.readUInt32BE(at)
    records.push(bytes.subarray(at, end))
    at = end
  }
  return records
}
