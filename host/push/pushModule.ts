import { setTimeout as wait } from 'node:timers/promises'
import { generateVAPIDKeys } from 'web-push'
import * as z from 'zod'
import { ThreadNoticeSchema, type ThreadNotice } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import {
  PushRegistrationSchema,
  PushWishesSchema,
  WebPushSubscriptionSchema,
  type PushWishes,
} from '../../renderer/contracts/records/hosts/push.ts'
import { mergeThreadStatusAttention } from '../../renderer/contracts/records/threads/mergeThreadStatusAttention.ts'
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

/** How long the user has to answer on another device before a phone rings. */
const PATIENCE_MS = 10_000
/**
 * How long to wait before each retry, in multiples of `PATIENCE_MS`. An agent often fails because the host is
 * offline, which then can't send the message either.
 */
const TRIES_AGAIN_AFTER = [3, 12, 60, 180]
/**
 * Push services refuse messages over 4 KB, and an imported thread may have its whole first message as its
 * title.
 */
const LONGEST_TITLE = 200
const DEVICES = 'push-devices'
const SECRETS = 'push'

/**
 * Notifies paired devices that a thread has ended or needs an answer, unless one of their pages is connected
 * and awake.
 */
export function createPushModule(
  host: HostContext,
  network?: PushNetwork,
  patienceMs = PATIENCE_MS,
): HostModule {
  const { store, settings, secrets, sessions, events, signals, catalog, log } = host
  const connected = new Map<string, () => Promise<boolean>>()
  const closing = new AbortController()
  /**
   * The newest notice of each thread. If an agent asks again while an earlier notice still waits to be sent,
   * only the newest one is sent.
   */
  const latest = new Map<string, ThreadNotice>()
  /**
   * Threads whose failure the user has seen, so that no push message is sent about it. The status of these
   * threads is still "error". Questions aren't included, because they still need an answer.
   */
  const readFailures = new Set<string>()
  /**
   * Push addresses that no longer work, because the push service has removed them. Some browsers don't notice
   * that, and would register the same address again and again.
   */
  const endedEndpoints = new Set<string>()

  /**
   * Returns the keys for the push services. They are created only once, because every subscription depends on
   * them.
   */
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
    // Browsers that still run an earlier version of the client send no translations, so use English.
    const news = wishes?.words?.[outcome] ?? OUTCOME_WORDS[outcome]
    if (settings.read().remotePushRedactContent) return { title: 'Quorvane', body: news }
    const project = catalog.projects().find(({ id }) => id === projectId)?.name
    const shownTitle = Array.from(title).slice(0, LONGEST_TITLE).join('')
    return { title: shownTitle || threadId, body: [news, project].filter(Boolean).join(' · ') }
  }

  async function tellDevices(notice: ThreadNotice): Promise<void> {
    const { threadId, outcome: news } = notice
    const waiting = Object.entries(readDevices()).filter(
      ([, { sessionId, wishes }]) =>
        // Skip devices whose pairing has expired: the user no longer sees them in the list, and couldn't stop
        // the messages.
        sessions.exists(sessionId) && (wishes?.outcomes.includes(news) ?? true),
    )
    // Whether the thread's status matches the notice now. If it does, and the status changes before the
    // message is sent, the notice is outdated. Some programs in terminals don't report their state, so their
    // notices can't be checked this way.
    const isShown = () => {
      const thread = catalog.thread(threadId)
      return thread && mergeThreadStatusAttention(thread.status, thread.attention) === news
    }
    const isInRow = isShown()
    const areAwake = await Promise.all(waiting.map(async ([, { sessionId }]) => connected.get(sessionId)?.()))
    const away = waiting.filter((_device, index) => !areAwake[index])
    if (away.length === 0) return
    latest.set(threadId, notice)
    await wait(patienceMs, undefined, { ref: false, signal: closing.signal })
    const isNews = () =>
      latest.get(threadId) === notice &&
      settings.read().remotePushEnabled &&
      !(news === 'error' && readFailures.has(threadId)) &&
      !(isInRow && !isShown())
    const vapid = vapidKeys()
    await Promise.all(
      away.map(async ([id, { sessionId, subscription, basePath, wishes }]) => {
        const url = `${basePath}thread/${encodeURIComponent(threadId)}`
        for (const turns of [...TRIES_AGAIN_AFTER, 0]) {
          if (!isNews() || !sessions.exists(sessionId)) return
          const message = {
            ...describe(notice, wishes),
            threadId,
            url,
            ...(wishes?.silent && { silent: true }),
          }
          const outcome = await sendPush(subscription, message, vapid, network)
          if (outcome === 'gone') {
            endedEndpoints.add(subscription.endpoint)
            keepDevices((other) => other !== id)
          }
          if (outcome !== 'failed') return
          await wait(turns * patienceMs, undefined, { ref: false, signal: closing.signal })
          if (await connected.get(sessionId)?.()) return
        }
      }),
    )
    if (latest.get(threadId) === notice) latest.delete(threadId)
  }

  const stopReading = signals.onThreadSeen((id) => {
    if (catalog.thread(id)?.status === 'error') readFailures.add(id)
  })
  const unsubscribe = events.subscribe(({ event }) => {
    if (event.type === 'thread-state' && event.status !== 'error') readFailures.delete(event.threadId)
    if (event.type !== 'remote-user-notification' || !settings.read().remotePushEnabled) return
    const { data: notice } = ThreadNoticeSchema.safeParse(event)
    if (notice)
      tellDevices(notice).catch((error: Error) => {
        if (!closing.signal.aborted) log('push', `A device was not told: ${error.message}`)
      })
  })
  sessions.onRevoked((sessionId) => keepDevices((_id, device) => device.sessionId !== sessionId))

  return {
    sessionConnected: (id, isAwake) => void connected.set(id, isAwake),
    sessionDisconnected: (id) => void connected.delete(id),
    close() {
      unsubscribe()
      stopReading()
      closing.abort()
    },
    routes: [
      get('/api/push/config', 'session:read', () => ({ publicKey: vapidKeys().publicKey })),
      post('/api/push/register', 'session:read', '8 KB', PushRegistrationSchema, ({ body, session }) => {
        const { webPushSubscription: subscription, webAppBasePath: basePath = '/', wishes } = body
        if (
          !subscription ||
          !isPushEndpoint(subscription.endpoint, network?.mayConnect) ||
          !/^\/(?:[\w-]+\/)*$/.test(basePath)
        ) {
          throw new HostError(
            422,
            'push_not_supported',
            'This host sends notifications only to web browsers.',
          )
        }
        if (endedEndpoints.has(subscription.endpoint)) return { isSubscriptionEnded: true }
        const device = { sessionId: session.id, basePath, subscription, wishes }
        // Remove the device's former entry. Find it by the session, because a device could send another
        // device's id, and by the push address, because a browser that is paired again gets a new session but
        // keeps its address.
        keepDevices(
          (_id, other) =>
            other.sessionId !== session.id && other.subscription.endpoint !== subscription.endpoint,
        )
        writeHostValue(store, DEVICES, { ...readDevices(), [session.id]: device })
        return undefined
      }),
      // A device can only unregister itself.
      post('/api/push/unregister', 'session:read', '8 KB', z.unknown(), ({ session }) =>
        keepDevices((_id, device) => device.sessionId !== session.id),
      ),
    ],
  }
}
