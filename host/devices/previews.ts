/*
 * A viewer gets to the screen in three steps: one request creates a preview, another exchanges its
 * ID for a short-lived ticket that works once, and a WebSocket opened with that ticket shows the
 * screen. The `previews` map ties these together. Renewal, ticket requests and the upgrade all
 * look the preview up there, so removing the entry shuts out later attempts. Expiry, the close
 * route and shutdown all go through `end`, which also closes the sockets that are already open.
 */
import { randomUUID } from 'node:crypto'
import { WebSocketServer, type WebSocket } from 'ws'
import * as z from 'zod'
import type { DeviceEntry, DevicePreview } from '../../renderer/contracts/records/hosts/device.ts'
import { MAX_PREVIEW_INPUT_FRAME_BYTES } from '../../renderer/contracts/wire/devicePreview.ts'
import type { HostModule } from '../hostModule.ts'
import { notFound } from '../http/hostError.ts'
import { requestUrl } from '../http/requestUrl.ts'
import { post } from '../http/route.ts'
import { createTickets } from '../http/tickets.ts'
import { type HeldDevice, noteShown } from './deviceSessions.ts'
import { type LiveDevice, showLiveScreen } from './liveScreen.ts'

type Place = { threadId: string; sessionId: string }
/**
 * Several sockets can share one preview, because each redeemed ticket adds another. The set lets
 * `end` reach them all.
 */
type Preview = { about: DevicePreview; sockets: Set<WebSocket>; expiry: NodeJS.Timeout }

/**
 * A preview ends if its viewer doesn't renew it within this time, which viewers do every twenty seconds.
 * Otherwise, a viewer that has lost its access could go on watching the screen.
 */
const LIFETIME_MS = 60_000
/**
 * Used both as the lifetime of a ticket and for the `expiresAt` that the client is told, so the
 * two agree.
 */
const TICKET_MS = 10_000
const SOCKET_PATH = /^\/api\/threads\/[^/]+\/devices\/[^/]+\/preview\/vendor\/serve-emu\/ws$/

const PreviewIdSchema = z.looseObject({ previewId: z.string() })

/** Controls who may watch the live pictures of devices, and for how long. */
export function createPreviews(
  sessionOf: (place: Place) => HeldDevice,
  deviceOf: (device: DeviceEntry) => LiveDevice,
): Required<Pick<HostModule, 'routes' | 'passThrough'>> & { close(): void } {
  const previews = new Map<string, Preview>()
  // A ticket carries the preview and session that were found when it was issued. The upgrade takes
  // both from it, not from the address.
  const tickets = createTickets<{ preview: Preview; session: HeldDevice }>({
    lifetimeMs: TICKET_MS,
    once: true,
  })
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_PREVIEW_INPUT_FRAME_BYTES })

  // An unknown ID does no harm: there is no timer to clear and no socket to close. So the close
  // route may be called for a preview that has already expired.
  function end(id: string): void {
    const preview = previews.get(id)
    previews.delete(id)
    clearTimeout(preview?.expiry)
    for (const socket of preview?.sockets ?? []) socket.close(1000)
  }

  // The preview must belong to the session that the place leads to. An unknown ID fails in the
  // same way as one from another session.
  function previewOf(place: Place, id: string): { preview: Preview; session: HeldDevice } {
    const preview = previews.get(id)
    const session = sessionOf(place)
    if (preview?.about.sessionId === session.id) return { preview, session }
    throw notFound('This preview has ended.')
  }

  const path = '/api/threads/:threadId/devices/:sessionId/preview'
  return {
    routes: [
      post(path, 'session:operate', '64 KB', z.unknown(), ({ params }) => {
        const { id: sessionId, generation, access, device } = sessionOf(params)
        const { platform, id: clientDeviceId } = device
        const id = randomUUID()
        const about: DevicePreview = { id, sessionId, generation, platform, clientDeviceId, access }
        // Without `unref`, a waiting timer would keep the process running for up to a minute.
        const expiry = setTimeout(() => end(id), LIFETIME_MS).unref()
        previews.set(id, { about, sockets: new Set(), expiry })
        return about
      }),
      post(`${path}/renew`, 'session:operate', '64 KB', PreviewIdSchema, ({ params, body }) => {
        const { preview } = previewOf(params, body.previewId)
        // Restarts the same timer with its full time: a renewal 20 seconds after creation moves
        // the end from 60 to 80 seconds.
        preview.expiry.refresh()
        return preview.about
      }),
      // Closing a preview must also work after the device's session has ended, so don't look up the session.
      post(`${path}/close`, 'session:operate', '64 KB', PreviewIdSchema, ({ body }) => end(body.previewId)),
      post(`${path}/websocket-ticket`, 'session:operate', '64 KB', PreviewIdSchema, ({ params, body }) => {
        const { preview, session } = previewOf(params, body.previewId)
        return {
          ticket: tickets.issue({ preview, session }),
          expiresAt: Date.now() + TICKET_MS,
        }
      }),
    ],
    passThrough: {
      // Only upgrades are served at this path, so an ordinary request gets a 404.
      claims: (asked) => SOCKET_PATH.test(asked),
      async answer(_request, response) {
        response.writeHead(404).end()
      },
      async upgrade(request, stream, head) {
        const granted = tickets.redeem(requestUrl(request).searchParams.get('ticket'))
        // A ticket can outlive its preview. If it is issued 55 seconds after the last renewal, the
        // preview ends five seconds later while the ticket is still valid.
        if (!granted || !previews.has(granted.preview.about.id)) return void stream.destroy()
        const { preview, session } = granted
        sockets.handleUpgrade(request, stream, head, (socket) => {
          preview.sockets.add(socket)
          noteShown(session)
          // Raised once per socket and lowered once in its `close` handler, so the count stays
          // right however the socket ends.
          session.viewers += 1
          socket.once('close', () => {
            preview.sockets.delete(socket)
            session.viewers -= 1
          })
          // Input is carried out only if the access noted when the preview was created is
          // `control`.
          showLiveScreen(socket, deviceOf(session.device), preview.about.access === 'control')
        })
      },
    },
    close() {
      // `end` deletes entries during this loop, which a JavaScript map allows without skipping the
      // others.
      for (const id of previews.keys()) end(id)
      sockets.close()
    },
  }
}
