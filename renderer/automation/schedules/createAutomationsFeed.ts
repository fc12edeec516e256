import { createStore } from 'zustand/vanilla'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type {
  AutomationsSnapshot,
  Schedule,
  ScheduleRun,
  ScheduleRunQuery,
} from '../../contracts/records/automation/schedule.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { onScheduleNews } from '../../runtime/scheduleNews.ts'
import { isScheduleLive, LIVE_POLL_MS } from './liveness.ts'

export type InboxQuery = Pick<ScheduleRunQuery, 'filter' | 'search'>

export type AutomationsState = AutomationsSnapshot & {
  /** True until the requested schedules and pages of runs have been loaded, or loading has failed. */
  loading: boolean
  loadError: string
  hasMore: boolean
}

type PageQuery = ScheduleRunQuery & { limit: number }

type AutomationsLoaders = {
  snapshot(query: PageQuery): Promise<AutomationsSnapshot>
  inboxPage(query: PageQuery): Promise<ScheduleRun[]>
}

export type AutomationsFeed = ReturnType<typeof createAutomationsFeed>

const SCHEDULE_RUN_PAGE_SIZE = 50
const IDLE_POLL_MS = 15_000
/** How long to wait after an event before reloading, because a single change may cause several events. */
const NEWS_PAUSE_MS = 100
const EMPTY_AUTOMATIONS_SNAPSHOT: AutomationsSnapshot = { schedules: [], runs: [], unreadCount: 0 }

/**
 * Keeps one host's schedules and the loaded pages of its inbox up to date. If two loads overlap, only the
 * result of the one that started later is used.
 */
export function createAutomationsFeed(loaders: AutomationsLoaders) {
  const store = createStore<AutomationsState>(() => ({
    ...EMPTY_AUTOMATIONS_SNAPSHOT,
    loading: true,
    loadError: '',
    hasMore: false,
  }))
  let query: InboxQuery = { filter: 'unread' }
  let pages = 1
  let generation = 0
  let running = 0
  /**
   * The first page of runs, as it was when all pages were last loaded. If it is unchanged, the other pages
   * needn't be loaded again.
   */
  let readWith: AutomationsSnapshot | undefined

  let newest: Promise<boolean> | undefined

  const load = () => (newest = read())

  /** Loads the schedules and their runs. Returns false if a later call has replaced this one. */
  async function read(): Promise<boolean> {
    const mine = ++generation
    const asked = { ...query, limit: SCHEDULE_RUN_PAGE_SIZE }
    running += 1
    try {
      const first = await loaders.snapshot(asked)
      if (mine !== generation) return false
      // New and running runs are usually on the first page. So if that page is unchanged, the other pages
      // hardly ever change.
      if (isSameData(first, readWith)) return true
      const runs = [...first.runs]
      for (let held = 1; held < pages && runs.length === held * SCHEDULE_RUN_PAGE_SIZE; held += 1) {
        const { startedAt, id } = runs.at(-1)!
        runs.push(...(await loaders.inboxPage({ ...asked, cursor: `${startedAt}|${id}` })))
        if (mine !== generation) return false
      }
      readWith = first
      const hasMore = runs.length === pages * SCHEDULE_RUN_PAGE_SIZE
      store.setState({ ...first, runs, hasMore, loading: false, loadError: '' })
      return true
    } catch (error) {
      if (mine === generation) {
        readWith = undefined
        store.setState({ loading: false, loadError: translateErrorMessage(error) })
      }
      throw error
    } finally {
      running -= 1
    }
  }

  /** Reloads the schedules. Resolves when the store contains the host's current state, never an older one. */
  async function refresh(): Promise<void> {
    readWith = undefined
    let reading = load()
    while (!(await reading)) reading = reading === newest || !newest ? load() : newest
  }

  return {
    store,
    refresh,
    /** Shows the first page of the runs that match a filter and search text. */
    show(next: InboxQuery): void {
      query = next
      pages = 1
      store.setState({ runs: [], hasMore: false, loading: true, loadError: '' })
      ignoreFailure(refresh())
    },
    loadMore(): void {
      pages += 1
      store.setState({ loading: true })
      ignoreFailure(refresh())
    },
    /**
     * Applies a change that the host has just confirmed. Discards a load that is still running, because its
     * result may be older than the change.
     */
    setTasks(change: (schedules: Schedule[]) => Schedule[]): void {
      generation += 1
      readWith = undefined
      store.setState(({ schedules }) => ({ schedules: change(schedules) }))
      if (store.getState().loading) ignoreFailure(load())
    },
    /**
     * Reloads whenever the host reports a change, and regularly in between. Returns a function that stops
     * this.
     */
    poll(): () => void {
      // Poll faster after an error, because the host is often back soon.
      const paceOf = ({ schedules, loadError }: AutomationsState) =>
        loadError || schedules.some(isScheduleLive) ? LIVE_POLL_MS : IDLE_POLL_MS
      const tick = () => running === 0 && ignoreFailure(load())
      let timer = setInterval(tick, paceOf(store.getState()))
      const stopListening = store.subscribe((state, before) => {
        if (paceOf(state) === paceOf(before)) return
        clearInterval(timer)
        timer = setInterval(tick, paceOf(state))
      })
      let news: ReturnType<typeof setTimeout> | undefined
      const stopHearing = onScheduleNews(() => {
        clearTimeout(news)
        news = setTimeout(() => ignoreFailure(load()), NEWS_PAUSE_MS)
      })
      return () => {
        generation += 1
        clearInterval(timer)
        clearTimeout(news)
        stopListening()
        stopHearing()
      }
    },
  }
}
