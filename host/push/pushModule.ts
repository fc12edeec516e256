import { generateVAPIDKeys } from 'web-push'
import * as z from 'zod'
import { ThreadNoticeSchema, type ThreadNotice } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import {
  PushRegistrationSchema,
  PushWishesSchema,
  WebPushSubscriptionSchema,
  type PushWishes,
} from '../../renderer/contracts/records/hosts/push.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { get, post } from '../http/route.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { OUTCOME_WORDS } from '../threads/announceOutcomes.ts'
import { isPushEndpoint, sendPush, type PushKeys, type PushNetwork } from './sendPush.ts'

const DevicesSchema = z.record(
  z.string(),
  z.object({
    sessionId: z.string(),
    basePath: z.string(),
    subscription: WebPushSubscriptionSchema,
    wishes: PushWishesSchema.optional(),
  }),
)
type Devices = z.infer<typeof DevicesSchema>

const DEVICES = 'push-devices'
const SECRETS = 'push'

/** Tells paired devices that a thread has ended or asks, while none of their pages is connected to hear it. */
export function createPushModule(host: HostContext, network?: PushNetwork): HostModule {
  const { store, settings, secrets, sessions, events, catalog, log } = host
  const connected = new Map<string, () => Promise<boolean>>()

  /** Made once: every subscription is bound to them. */
  function vapidKeys(): PushKeys {
    const { publicKey, privateKey } = secrets.read(SECRETS)
    if (publicKey && privateKey) return { publicKey, privateKey }
    const made = generateVAPIDKeys()
    secrets.replace(SECRETS, { ...made })
    return made
  }
  const readDevices = (): Devices => DevicesSchema.catch({}).parse(readHostValue(store, DEVICES) ?? {})
  const keepDevices = (wanted: (id: string, device: Devices[string]) => boolean) =>
    writeHostValue(
      store,
      DEVICES,
      Object.fromEntries(Object.entries(readDevices()).filter(([id, device]) => wanted(id, device))),
    )

  function describe({ threadId, projectId, title, outcome }: ThreadNotice, wishes: PushWishes | undefined) {
    // Browsers of earlier builds don't bring their own words.
    const news = wishes?.words?.[outcome] ?? OUTCOME_WORDS[outcome]
    if (settings.read().remotePushRedactContent) return { title: 'Quorvane', body: news }
    const project = catalog.projects().find(({ id }) => id === projectId)?.name
    return { title: title || threadId, body: [news, project].filter(Boolean).join(' · ') }
  }

  async function tellDevices(notice: ThreadNotice): Promise<void> {
    const { threadId, outcome: news } = notice
    const waiting = Object.entries(readDevices()).filter(
      ([, { sessionId, wishes }]) =>
        // The list of devices no longer shows one whose pairing has run out, so nobody could stop this.
        sessions.exists(sessionId) && (wishes?.outcomes.includes(news) ?? true),
    )
    if (waiting.length === 0) return
    const vapid = vapidKeys()
    await Promise.all(
      waiting.map(async ([id, { sessionId, subscription, basePath, wishes }]) => {
        if (await connected.get(sessionId)?.()) return
        const url = `${basePath}thread/${encodeURIComponent(threadId)}`
        const message = {
          ...describe(notice, wishes),
          threadId,
          url,
          ...(wishes?.silent && { silent: true }),
        }
        const outcome = await sendPush(subscription, message, vapid, network)
        if (outcome === 'gone') keepDevices((other) => other !== id)
      }),
    )
  }

  const unsubscribe = events.subscribe(({ event }) => {
    if (event.type !== 'remote-user-notification' || !settings.read().remotePushEnabled) return
    const { data: notice } = ThreadNoticeSchema.safeParse(event)
    if (notice)
      tellDevices(notice).catch((error: Error) => log('push', `A device was not told: ${error.message}`))
  })
  sessions.onRevoked((sessionId) => keepDevices((_id, device) => device.sessionId !== sessionId))

  return {
    sessionConnected: (id, isAwake) => void connected.set(id, isAwake),
    sessionDisconnected: (id) => void connected.delete(id),
    close: unsubscribe,
    routes: [
      get('/api/push/config', 'session:read', () => ({ publicKey: vapidKeys().publicKey })),
      post('/api/push/register', 'session:read', '8 KB', PushRegistrationSchema, ({ body, session }) => {
        const { webPushSubscription: subscription, webAppBasePath: basePath = '/', wishes } = body
        if (
          !subscription ||
          !isPushEndpoint(subscription.endpoint, network?.mayConnect) ||
          !/^\/(?:[\w-]+\/)*$/.test(basePath)
        ) {
          throw new HostError(422, 'push_not_supported', 'This host sends messages to web browsers only.')
        }
        const device = { sessionId: session.id, basePath, subscription, wishes }
        // One for each pairing, and under its own name: a device says itself which one it is, and may lie. A browser that
        // paired anew still has its address, which nobody else knows.
        keepDevices(
          (_id, other) =>
            other.sessionId !== session.id && other.subscription.endpoint !== subscription.endpoint,
        )
        writeHostValue(store, DEVICES, { ...readDevices(), [session.id]: device })
      }),
      // Nobody silences another's device.
      post('/api/push/unregister', 'session:read', '8 KB', z.unknown(), ({ session }) =>
        keepDevices((_id, device) => device.sessionId !== session.id),
      ),
    ],
  }
}
