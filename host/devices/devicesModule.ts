/*
 * Connects the HTTP routes for devices to the shared devices service and to the live previews. A
 * client reads the inventory, opens a session for a thread, and then uses that session's id for
 * frames, text, actions and detaching. Routes below a session look it up through devices.require
 * first. The sessions are kept by the service, so those that an agent opened can be found here
 * too.
 */
import * as z from 'zod'
import {
  DeviceActionRequestSchema,
  DeviceAttachRequestSchema,
  type DeviceSession,
} from '../../renderer/contracts/records/hosts/device.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { NOTHING_DONE } from '../http/commandReceipts.ts'
import { HostError } from '../http/hostError.ts'
import { get, post } from '../http/route.ts'
import { startAdb } from './adb.ts'
import { describeScreen } from './describeScreen.ts'
import { type HeldDevice, noteShown } from './deviceSessions.ts'
import { createPreviews } from './previews.ts'

/** Accepts any body, for requests that have all their data in the path. */
const AnyBody = z.unknown()

/**
 * Copies just the fields of the contract, so internal ones such as isUnseen don't reach the
 * client.
 */
const toClient = ({ id, access, generation, device }: HeldDevice): DeviceSession => ({
  id,
  access,
  generation,
  device,
})

/** Routes with which clients use the Android devices that are connected to this machine. */
export function createDevicesModule({ agentPath, devices }: HostContext): HostModule {
  // Previews look up sessions with the same function as the routes below. Long-running adb
  // commands get -s with the device's id, because adb must know which one is meant if several are
  // connected.
  const previews = createPreviews(devices.require, ({ id }) => ({
    start: (args) => startAdb(agentPath, ['-s', id, ...args]),
    run: devices.shellOf({ id }),
  }))

  const path = '/api/threads/:threadId/devices/:sessionId'
  return {
    capabilities: {
      // If this machine has no `adb`, clients needn't ask whether an agent has opened a device.
      deviceWorkspace: { versions: [1], agentSessions: devices.isOffered() },
      deviceLivePreview: { versions: [1] },
    },
    passThrough: previews.passThrough,
    routes: [
      ...previews.routes,
      get('/api/devices', 'session:read', devices.readInventory),
      post(
        '/api/threads/:threadId/devices',
        'session:operate',
        '64 KB',
        DeviceAttachRequestSchema,
        async ({ params, body }) => toClient(await devices.open(params.threadId, body)),
      ),
      post('/api/threads/:threadId/devices/adopt', 'session:operate', '64 KB', AnyBody, ({ params }) => {
        // Takes one unseen session per request. Marking it as shown keeps the next request from
        // returning it again.
        const session = devices.ofThread(params.threadId).find(({ isUnseen }) => isUnseen)
        if (!session) return NOTHING_DONE
        noteShown(session)
        return { session: toClient(session) }
      }),
      get(`${path}/frame`, 'session:operate', ({ params, signal }) => {
        const session = devices.require(params)
        // A client that fetches a frame displays the session, so it needn't be offered for
        // adoption any more.
        noteShown(session)
        return devices.takeFrame(session, signal)
      }),
      get(`${path}/accessibility`, 'session:operate', async ({ params, signal }) => ({
        text: describeScreen(await devices.readScreen(devices.require(params), signal)),
      })),
      post(`${path}/actions`, 'session:operate', '64 KB', DeviceActionRequestSchema, ({ params, body }) => {
        const session = devices.require(params)
        // The session is looked up before this, so an unknown one gives 404, and one that may only
        // view gives 403.
        if (session.access !== 'control')
          throw new HostError(403, 'view_only', 'This session may only view the device.')
        return devices.act(session, body)
      }),
      post(`${path}/detach`, 'session:operate', '64 KB', AnyBody, ({ params }) =>
        devices.close(devices.require(params).id),
      ),
    ],
    close() {
      devices.stop()
      previews.close()
    },
  }
}
