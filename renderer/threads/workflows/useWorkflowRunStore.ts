/*
 * Serves workflow runs to views and counts the views of each. The first view of an item starts a
 * subscription, which reads the run from the host and repeats while the run is active, missing or
 * failing to load. When the last view leaves, the subscription ends and the run, without chats,
 * may stay in the store within a memory budget. `subscriptions` holds the items in view and
 * `unwatched` those kept without one, while the entries of both are in `byItemId`.
 */
import { create } from 'zustand'
import { isWorkflowRunActive } from '../../contracts/helpers/workflowActivity.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { WorkflowRun } from '../../contracts/records/threads/workflowRun.ts'
import { errorText } from '../../frame/text/errorText.ts'
import { callHost } from '../../runtime/bridge.ts'
import { quiet } from '../../state/app/quiet.ts'
import { dropKeys, setKey, withFields } from '../../state/app/recordKeys.ts'
import { ByteBudgetLru } from './ByteBudgetLru.ts'
import { stripWorkflowAgentChats } from './stripWorkflowAgentChats.ts'

/*
 * The workflow runs that a view shows, keyed by the tool item that started them. Active runs are polled. Runs
 * that are no longer shown stay for a while, in case the user returns to them.
 */

export type WorkflowRunEntry = {
  manifestPath: string
  run: WorkflowRun | null
  /** True until the first response. */
  loading: boolean
  /**
   * Set by a failed read, which leaves the last known `run` in place, and cleared by the next
   * successful one.
   */
  error: string | null
}

type Source = { manifestPath: string; location: ProjectLocation; transcriptDir?: string }
/**
 * Views that want chats count in both numbers. With two views, one of them with chats, the counts
 * are 2 and 1.
 */
type Subscribers = { refCount: number; chatRefCount: number }
/**
 * Replaced as a whole when the source changes. Reads still under way hold the old object and so
 * notice that they are outdated.
 */
type Subscription = {
  source: Source
  subscribers: Subscribers
  timer: ReturnType<typeof setTimeout> | undefined
  inFlight: boolean
  refreshRequested: boolean
}

export type WorkflowRunStore = {
  byItemId: Record<string, WorkflowRunEntry>
  /**
   * Keeps the workflow run that a tool item has started up to date, until the returned function is called.
   */
  subscribe: (
    itemId: string,
    manifestPath: string,
    location: ProjectLocation,
    transcriptDir?: string,
    withAgentChats?: boolean,
  ) => () => void
}

const ACTIVE_REFRESH_MS = 2_000
const RETRY_MS = 5_000

const subscriptions = new Map<string, Subscription>()
/**
 * Tracks only ids, sources and estimated sizes. The runs are in `byItemId`, so the ids that
 * `retain` returns must be removed there.
 */
const unwatched = new ByteBudgetLru<Source>({ maxEntries: 32, maxBytes: 8 * 1024 * 1024 })

export const useWorkflowRunStore = create<WorkflowRunStore>()(
  quiet((set, get) => {
    const updateEntry = (itemId: string, fields: Partial<WorkflowRunEntry>) => {
      const entry = get().byItemId[itemId]
      if (entry) set({ byItemId: setKey(get().byItemId, itemId, withFields(entry, fields)) })
    }

    const isCurrent = (itemId: string, subscription: Subscription) =>
      subscriptions.get(itemId) === subscription

    const arm = (itemId: string, subscription: Subscription, delayMs: number) => {
      // Ensures that a subscription has at most one timer or one read at a time.
      if (!isCurrent(itemId, subscription) || subscription.inFlight || subscription.timer) return
      subscription.timer = setTimeout(() => {
        subscription.timer = undefined
        void readRun(itemId, subscription)
      }, delayMs)
    }

    const refreshNow = (itemId: string, subscription: Subscription) => {
      if (subscription.inFlight) {
        // The current read may have been sent without chats, so another one follows as soon as it
        // ends.
        subscription.refreshRequested = true
        return
      }
      // `arm` does nothing while a timer is set, so the waiting one must go first.
      stopTimer(subscription)
      arm(itemId, subscription, 0)
    }

    /** Never rejects. A failure is shown, and the read is retried. */
    const readRun = async (itemId: string, subscription: Subscription) => {
      if (!isCurrent(itemId, subscription) || subscription.inFlight) return
      const { source, subscribers } = subscription
      subscription.inFlight = true
      // Reset before the call, so that a request made during the read is still seen afterwards.
      subscription.refreshRequested = false
      let nextReadMs: number | undefined
      try {
        const includeAgentChats = subscribers.chatRefCount > 0 ? { includeAgentChats: true as const } : {}
        const { run } = await callHost('workflowGetRun', { ...source, ...includeAgentChats })
        if (isCurrent(itemId, subscription)) {
          // Counted again after the wait: the last view with chats may have left in the meantime.
          const shown = subscribers.chatRefCount > 0 ? run : stripWorkflowAgentChats(run)
          const known = get().byItemId[itemId]?.run ?? null
          // Unchanged data keeps the old object, so that views don't render again at each poll.
          updateEntry(itemId, { run: isSameData(known, shown) ? known : shown, loading: false, error: null })
          // A missing run may still appear, so it is polled too. A finished run gets no further
          // read unless one is requested.
          if (!run || isWorkflowRunActive(run)) nextReadMs = ACTIVE_REFRESH_MS
        }
      } catch (error) {
        if (isCurrent(itemId, subscription)) {
          updateEntry(itemId, { loading: false, error: errorText(error) })
          nextReadMs = RETRY_MS
        }
      }
      // Must come before `arm`, which refuses while a read is in flight.
      subscription.inFlight = false
      // A requested refresh overrides the delay, even after a failure or for a finished run.
      if (subscription.refreshRequested) nextReadMs = 0
      if (nextReadMs !== undefined) arm(itemId, subscription, nextReadMs)
    }

    const start = (itemId: string, source: Source, subscribers: Subscribers) => {
      const subscription: Subscription = {
        source,
        subscribers,
        timer: undefined,
        inFlight: false,
        refreshRequested: false,
      }
      subscriptions.set(itemId, subscription)
      // `take` comes first so that it runs in every case: an item in view must not be dropped by
      // the budget. If the same source was kept, its run shows at once while a new read starts.
      const isKnown = isSameData(unwatched.take(itemId), source) && get().byItemId[itemId] !== undefined
      if (!isKnown) {
        const entry = { manifestPath: source.manifestPath, run: null, loading: true, error: null }
        set({ byItemId: setKey(get().byItemId, itemId, entry) })
      }
      arm(itemId, subscription, 0)
    }

    /** Decides whether a workflow run stays in memory after its last view has unsubscribed. */
    const retire = (itemId: string, { source }: Subscription) => {
      const { byItemId } = get()
      const entry = byItemId[itemId]
      if (!entry) return
      const kept = withFields(entry, { run: stripWorkflowAgentChats(entry.run) })
      // An entry without a run has nothing worth keeping, so it is dropped right away.
      const dropped = entry.run ? unwatched.retain(itemId, source, kept) : [itemId]
      // Stores the version without chats and removes the dropped entries in one update. The
      // dropped ids may include this item.
      set({ byItemId: dropKeys(setKey(byItemId, itemId, kept), dropped) })
    }

    return {
      byItemId: {},
      subscribe: (itemId, manifestPath, location, transcriptDir, withAgentChats = false) => {
        const source: Source = { manifestPath, location, ...(transcriptDir && { transcriptDir }) }
        const current = subscriptions.get(itemId)
        // The same object passes to the new subscription if the source changes, so views that
        // subscribed earlier are still counted.
        const subscribers = current?.subscribers ?? { refCount: 0, chatRefCount: 0 }
        subscribers.refCount++
        if (withAgentChats) subscribers.chatRefCount++

        if (!current || !isSameData(current.source, source)) {
          // The old subscription's read may still finish, but `isCurrent` then discards its
          // result.
          if (current) stopTimer(current)
          start(itemId, source, subscribers)
        } else if (withAgentChats && subscribers.chatRefCount === 1) {
          // Only the first view with chats needs a new read, because the chats are then loaded for
          // the others too.
          refreshNow(itemId, current)
        }

        let isSubscribed = true
        return () => {
          const subscription = subscriptions.get(itemId)
          // Ignores a second call, and also a call that belongs to an earlier group of views.
          if (!isSubscribed || subscription?.subscribers !== subscribers) return
          isSubscribed = false
          subscribers.refCount--
          if (withAgentChats) subscribers.chatRefCount--
          if (subscribers.refCount === 0) {
            stopTimer(subscription)
            subscriptions.delete(itemId)
            retire(itemId, subscription)
          } else if (withAgentChats && subscribers.chatRefCount === 0) {
            // Views remain, but none needs chats, so they are freed at once without waiting for a
            // read.
            updateEntry(itemId, { run: stripWorkflowAgentChats(get().byItemId[itemId]?.run ?? null) })
          }
        }
      },
    }
  }),
)

function stopTimer(subscription: Subscription): void {
  clearTimeout(subscription.timer)
  // `arm` takes a set `timer` as a pending read, so a cleared one must not stay here.
  subscription.timer = undefined
}
