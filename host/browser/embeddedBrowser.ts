import { randomUUID } from 'node:crypto'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { parseUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import type {
  BrowserDeviceEmulation,
  BrowserEvent,
  BrowserInternalPage,
  BrowserPickerOutcome,
  BrowserState,
  BrowserTab,
  BrowserTabGroup,
} from '../../renderer/contracts/records/hosts/browser.ts'
import type { PageViewNews, PageViewSize } from '../../renderer/contracts/shell/pageView.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { createBrowsingRecords } from './browsingRecords.ts'
import { capturePicture } from './capturePicture.ts'
import { createDownloads } from './downloads.ts'
import { keepPdf } from './keepPdf.ts'
import { type LivePage, openLivePage } from './livePage.ts'
import { type PageBrowser, type PageTarget, NoBrowserError, startPageBrowser } from './pageBrowser.ts'
import { FIRST_PAGE_SIZE, pageMetrics, type PageSize } from './pageMetrics.ts'
import type { PictureViewer } from './pageStream.ts'
import { keepPickedPicture } from './pickedPictures.ts'
import { type Picking, pickElement } from './pickElement.ts'
import { insertTab, moveTab, removeTab, ungroup } from './tabOrder.ts'

/** A desktop window's place for a page. */
export type PageView = Omit<PageViewSize, 'viewId'> & {
  isBusy(): boolean
  tell(news: PageViewNews): void
}
type ShownView = PageView & { viewer: PictureViewer; tabId?: string }

/** Who wants to open an address. Others than this machine's own user must not get at its files. */
type Opener = 'user' | 'mirror'

const TABS = 'browser-tabs'
const SAVE_AFTER_MS = 500
const LASTING_MS = 10_000

export type EmbeddedBrowser = ReturnType<typeof createEmbeddedBrowser>

/** The tabs that all windows and mirrors of this host share. Their pages start when somebody first looks at them. */
export function createEmbeddedBrowser({
  dataDir,
  store,
  signals,
  settings,
}: Pick<HostContext, 'dataDir' | 'store' | 'signals' | 'settings'>) {
  type Tabs = Pick<BrowserState, 'tabs' | 'activeTabId'> & { groups: BrowserTabGroup[] }
  let state: Tabs = readHostValue<Tabs>(store, TABS) ?? { tabs: [], activeTabId: null, groups: [] }
  let isExtracted = false
  const pages = new Map<string, Promise<LivePage>>()
  /** Tabs whose page does not run yet. It begins at the address that the tab has by then. */
  const starting = new Set<string>()
  const sizes = new Map<string, PageSize>()
  const views = new Map<number, ShownView>()
  /** A view and its tab may be named in either order. */
  const attachments = new Map<number, string>()
  const listeners = new Set<(state: BrowserState) => void>()
  const lossListeners = new Set<() => void>()
  let browser: Promise<PageBrowser> | undefined
  let closing: Promise<void> | undefined
  let picking: (Picking & { tabId: string }) | undefined
  let isTold = true
  let saving: NodeJS.Timeout | undefined
  /** The host closes. What pages still say on their way out has nowhere to go. */
  let isOver = false

  const tell = (value: BrowserEvent) => signals.tellWindows({ name: 'onBrowserEvent', value })
  const records = createBrowsingRecords(store)
  const downloads = createDownloads({
    unfinishedDir: join(dataDir, 'browser', 'unfinished'),
    folder: process.env.XDG_DOWNLOAD_DIR ?? join(homedir(), 'Downloads'),
    tell(event) {
      tell(event)
      stopWhenUnused()
    },
  })

  const read = (): BrowserState => ({
    ...state,
    extracted: isExtracted,
    bookmarks: records.bookmarks(),
    bookmarkBarVisible: records.isBarVisible(),
  })

  /** Pages report in bursts; windows are told once for each. */
  function changed() {
    if (!isTold || isOver) return
    isTold = false
    setImmediate(() => {
      isTold = true
      if (isOver) return
      const now = read()
      tell({ type: 'state', state: now })
      for (const listener of listeners) listener(now)
    })
    saving ??= setTimeout(save, SAVE_AFTER_MS)
  }

  function save() {
    clearTimeout(saving)
    saving = undefined
    const tabs = state.tabs.map((tab) => ({ ...tab, loading: false, canGoBack: false, canGoForward: false }))
    store.quickTransaction(() => writeHostValue(store, TABS, { ...state, tabs }))
  }

  function setState(next: Tabs) {
    if (next === state) return
    state = next
    changed()
  }

  const findTab = (tabId: string) => state.tabs.find((tab) => tab.tabId === tabId)

  function updateTab(tabId: string, change: Partial<BrowserTab>) {
    const index = state.tabs.findIndex((tab) => tab.tabId === tabId)
    const tab = state.tabs[index]
    if (!tab || Object.entries(change).every(([key, value]) => tab[key as keyof BrowserTab] === value)) return
    setState({ ...state, tabs: state.tabs.with(index, { ...tab, ...change }) })
  }

  function requireTab(tabId: string): BrowserTab {
    const tab = findTab(tabId)
    if (!tab) throw new HostError(404, 'unknown_tab', 'This tab is no longer open.')
    return tab
  }

  const tabOfPage = async (id: string) => {
    for (const [tabId, page] of pages) if ((await page.catch(() => undefined))?.id === id) return tabId
    return undefined
  }

  /** Its processes go with the last page. */
  function start(): Promise<PageBrowser> {
    if (browser) return browser
    // The last one may still be ending: what becomes of its pages concerns nobody any more.
    const isOurs = () => browser === own
    const startedAt = Date.now()
    const own: Promise<PageBrowser> = (closing ?? Promise.resolve())
      .then(() =>
        startPageBrowser(dataDir, {
          onPopup: (target) => ignoreFailure(adoptPopup(target)),
          async onPageClosed(id) {
            const tabId = await tabOfPage(id)
            if (tabId && isOurs()) forgetTab(tabId)
          },
          onEnded() {
            if (!isOurs()) return
            browser = undefined
            downloads.interrupt()
            // The next look at a tab starts its page anew. Whoever looks already does so now, unless it ends at once.
            pages.clear()
            if (Date.now() - startedAt < LASTING_MS) return
            for (const view of views.values()) ignoreFailure(look(view))
            for (const listener of lossListeners) listener()
          },
        }),
      )
      .then(async (started) => {
        await downloads.serve(started)
        return started
      })
      .catch((error: unknown) => {
        if (isOurs()) browser = undefined
        throw error instanceof NoBrowserError ? new HostError(503, 'no_browser', error.message) : error
      })
    browser = own
    return own
  }

  function stopWhenUnused() {
    if (pages.size > 0 || !browser || downloads.isRunning()) return
    const unused = browser
    browser = undefined
    closing = unused.then(
      (started) => started.close(),
      () => undefined,
    )
  }

  async function connectPage(tabId: string, target: PageTarget): Promise<LivePage> {
    let recordedTitle = ''
    const page = openLivePage(target, {
      onStatus(change) {
        if (isOver) return
        updateTab(tabId, change)
        const tab = findTab(tabId)
        if (!tab || !change.title || change.title === recordedTitle) return
        recordedTitle = change.title
        records.titled(tab.url, recordedTitle)
      },
      onArrived(url) {
        if (isOver) return
        recordedTitle = ''
        records.visited(url)
      },
      onCursor: (cursor) => tellViews(tabId, { kind: 'cursor', cursor }),
      onQuestion(question) {
        // Nobody is there who could be asked, and the page would stand still for ever. That is no consent.
        if (question && !viewsOf(tabId).length)
          page.answer({ isAccepted: question.kind === 'alert' || question.kind === 'leave' })
        else tellViews(tabId, { kind: 'question', question })
      },
      onStuck: (url) => ignoreFailure(replacePage(tabId, page, url)),
    })
    await page.run()
    return page
  }

  /** The page of a tab, started if need be. */
  function livePage(tabId: string): Promise<LivePage> {
    if (requireTab(tabId).internalPage)
      throw new HostError(409, 'internal_page', 'This tab shows no web page.')
    const known = pages.get(tabId)
    if (known) return known
    starting.add(tabId)
    const opening = openPage(tabId)
    pages.set(tabId, opening)
    opening.catch(() => {
      // After the end of the browser, another may be opening.
      if (pages.get(tabId) !== opening) return
      pages.delete(tabId)
      updateTab(tabId, { loading: false })
    })
    return opening
  }

  async function openPage(tabId: string): Promise<LivePage> {
    const started = await start()
    const target = await started.newPage()
    try {
      const page = await connectPage(tabId, target)
      await measure(tabId, page)
      // Of a page that was lost, the picture still stands there.
      for (const [, { viewer }] of viewsOf(tabId)) page.stream.add(viewer)
      starting.delete(tabId)
      const { url } = requireTab(tabId)
      if (url && url !== 'about:blank') ignoreFailure(page.navigate(url))
      return page
    } catch (error) {
      // The tab was closed meanwhile.
      started.closePage(target.id)
      throw error
    }
  }

  /** The tab goes on at its new address, with a page that has no past. */
  async function replacePage(tabId: string, page: LivePage, url: string) {
    if ((await pages.get(tabId)) !== page) return
    pages.delete(tabId)
    updateTab(tabId, { url, canGoBack: false, canGoForward: false })
    tellViews(tabId, { kind: 'question', question: null })
    await livePage(tabId)
    ;(await browser)?.closePage(page.id)
    for (const listener of lossListeners) listener()
  }

  async function adoptPopup(target: PageTarget) {
    const openerTabId = target.openerId && (await tabOfPage(target.openerId))
    const tab = emptyTab('about:blank')
    pages.set(tab.tabId, connectPage(tab.tabId, target))
    setState({ ...insertTab(state, tab, openerTabId || undefined), activeTabId: tab.tabId })
    try {
      await measure(tab.tabId, await livePage(tab.tabId))
    } catch (error) {
      // It closed as soon as it had opened.
      forgetTab(tab.tabId)
      throw error
    }
  }

  async function measure(tabId: string, page: LivePage) {
    const { zoomFactor = 1, deviceEmulation } = requireTab(tabId)
    const size = sizes.get(tabId) ?? FIRST_PAGE_SIZE
    await page.target.send(
      'Emulation.setDeviceMetricsOverride',
      pageMetrics(size, zoomFactor, deviceEmulation),
    )
    await page.target.send('Emulation.setTouchEmulationEnabled', { enabled: deviceEmulation?.touch ?? false })
  }

  /** Without its page: when the user closes a tab, and when a page closes itself. */
  function forgetTab(tabId: string) {
    if (picking?.tabId === tabId) picking.cancel()
    pages.delete(tabId)
    sizes.delete(tabId)
    setState(removeTab(state, tabId))
    stopWhenUnused()
  }

  function closeTab(tabId: string) {
    const page = pages.get(tabId)
    if (page) ignoreFailure(Promise.all([browser, page]).then(([started, { id }]) => started?.closePage(id)))
    // The browser ends with its last page, and must still hear of this one.
    const forget = () => forgetTab(tabId)
    if (page && pages.size === 1) void page.then(forget, forget)
    else forget()
  }

  const viewsOf = (tabId: string) => [...views.entries()].filter(([, view]) => view.tabId === tabId)

  type NewsFor = PageViewNews extends infer News
    ? News extends unknown
      ? Omit<News, 'viewId'>
      : never
    : never
  function tellViews(tabId: string, news: NewsFor) {
    for (const [viewId, view] of viewsOf(tabId)) view.tell({ ...news, viewId } as PageViewNews)
  }

  async function look(view: ShownView) {
    const { tabId, viewer, width, height, pixelRatio } = view
    if (!tabId) return
    sizes.set(tabId, { width, height, pixelRatio })
    const page = await livePage(tabId)
    // Asked before this view was there. Or the view still shows what a page asked that has gone.
    tellViews(tabId, { kind: 'question', question: page.question() })
    // One that is caught in its own script takes no size before it ends.
    ignoreFailure(measure(tabId, page))
    // It may have gone elsewhere since.
    if (view.tabId === tabId && [...views.values()].includes(view)) page.stream.add(viewer)
  }

  function lookAway({ tabId, viewer }: ShownView) {
    const page = tabId && pages.get(tabId)
    if (page) ignoreFailure(page.then(({ stream }) => stream.remove(viewer)))
  }

  async function open(url: string | undefined, how: { activate?: boolean; groupId?: string; by?: Opener }) {
    const tab = { ...emptyTab(allowedAddress(url || 'about:blank', how.by ?? 'user')), loading: true }
    const inserted = insertTab(state, how.groupId ? { ...tab, groupId: how.groupId } : tab)
    setState(how.activate === false ? inserted : { ...inserted, activeTabId: tab.tabId })
    try {
      await livePage(tab.tabId)
    } catch (error) {
      forgetTab(tab.tabId)
      throw error
    }
    return requireTab(tab.tabId)
  }

  return {
    state: read,
    records,
    downloads,
    page: livePage,
    tell,
    changed,
    /** For those who show the tabs outside this machine's windows. */
    onChange(listener: (state: BrowserState) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    /** All pages are gone, and their tabs can be looked at anew. */
    onPagesLost: (listener: () => void) => void lossListeners.add(listener),

    open,
    /** Has the main window show the browser, in the way the user has chosen for links. */
    reveal: () => tell({ type: 'open-panel', mode: settings.read().browser.linkPresentationMode }),
    closeTab,
    activate(tabId: string) {
      requireTab(tabId)
      setState({ ...state, activeTabId: tabId })
    },
    move: (tabId: string, targetTabId: string, position: 'before' | 'after') =>
      setState(moveTab(state, tabId, targetTabId, position)),
    async navigate(tabId: string, url: string, by: Opener = 'user') {
      const address = allowedAddress(url, by)
      const { internalPage, ...tab } = requireTab(tabId)
      // A page of ours makes room for a web page.
      if (internalPage || !pages.has(tabId) || starting.has(tabId)) {
        const next = { ...tab, url: address, loading: true }
        setState({ ...state, tabs: state.tabs.map((each) => (each.tabId === tabId ? next : each)) })
        await livePage(tabId)
        return
      }
      // A server may take for ever to answer. The user must be able to go elsewhere meanwhile.
      const page = await livePage(tabId)
      ignoreFailure(page.navigate(address))
    },
    openInternal(page: BrowserInternalPage) {
      const shown = state.tabs.find(({ internalPage }) => internalPage === page)
      if (shown) return setState({ ...state, activeTabId: shown.tabId })
      const tab = { ...emptyTab(''), internalPage: page }
      setState({ ...insertTab(state, tab), activeTabId: tab.tabId })
    },

    async capture(tabId: string): Promise<Uint8Array> {
      return capturePicture((await livePage(tabId)).target)
    },
    /** A browser without windows has no printer either: the system's viewer prints the document. */
    async savePdf(tabId: string): Promise<string> {
      const { target } = await livePage(tabId)
      const { data } = await target.send<{ data: string }>('Page.printToPDF', { printBackground: true })
      return keepPdf(dataDir, Buffer.from(data, 'base64'))
    },

    async zoom(tabId: string, zoomFactor: number) {
      updateTab(tabId, { zoomFactor })
      await measure(tabId, await livePage(tabId))
    },
    async emulate(tabId: string, emulation: BrowserDeviceEmulation | null) {
      const { deviceEmulation: _, ...tab } = requireTab(tabId)
      const next = emulation ? { ...tab, deviceEmulation: emulation } : tab
      setState({ ...state, tabs: state.tabs.map((each) => (each.tabId === tabId ? next : each)) })
      await measure(tabId, await livePage(tabId))
    },

    updateGroup(groupId: string, change: Partial<BrowserTabGroup>) {
      setState({
        ...state,
        groups: state.groups.map((group) => (group.id === groupId ? { ...group, ...change } : group)),
      })
    },
    ungroup: (groupId: string) => setState(ungroup(state, groupId)),
    closeGroup(groupId: string) {
      for (const tab of state.tabs) if (tab.groupId === groupId) closeTab(tab.tabId)
    },

    async pick(tabId: string): Promise<BrowserPickerOutcome> {
      picking?.cancel()
      const url = () => findTab(tabId)?.url ?? ''
      const keep = (picture: Uint8Array) => keepPickedPicture(dataDir, store, picture)
      const own = { tabId, ...pickElement(await livePage(tabId), url, keep) }
      picking = own
      const outcome = await own.outcome
      if (picking === own) {
        picking = undefined
        if (outcome.cancelled) tell({ type: 'picker-cancelled' })
      }
      return outcome
    },
    cancelPick: () => picking?.cancel(),

    setExtracted(value: boolean) {
      if (isExtracted === value) return
      isExtracted = value
      changed()
    },

    /** Shows or resizes a view. It stays empty until it is given a tab. */
    showView({ viewId, ...view }: PageView & { viewId: number }) {
      const known = views.get(viewId)
      if (known) {
        const { width, height, pixelRatio } = view
        Object.assign(known, { width, height, pixelRatio })
        return look(known)
      }
      const shown: ShownView = {
        ...view,
        viewer: {
          isBusy: view.isBusy,
          take({ data, metadata }) {
            if (!shown.tabId) return
            const image = new Uint8Array(Buffer.from(data, 'base64'))
            view.tell({ kind: 'picture', viewId, tabId: shown.tabId, image, metadata })
          },
        },
      }
      const waiting = attachments.get(viewId)
      if (waiting) shown.tabId = waiting
      views.set(viewId, shown)
      return look(shown)
    },
    hideView(viewId: number) {
      const view = views.get(viewId)
      views.delete(viewId)
      attachments.delete(viewId)
      if (view) lookAway(view)
    },
    async attachView(viewId: number, tabId: string) {
      requireTab(tabId)
      attachments.set(viewId, tabId)
      const view = views.get(viewId)
      if (!view || view.tabId === tabId) return
      lookAway(view)
      view.tabId = tabId
      await look(view)
    },
    pageOfView(viewId: number): Promise<LivePage> {
      const tabId = views.get(viewId)?.tabId
      if (!tabId) throw new HostError(409, 'no_page', 'No page is shown here.')
      return livePage(tabId)
    },

    async close() {
      picking?.cancel()
      clearTimeout(saving)
      save()
      isOver = true
      const last = browser
      // The pages that end with it stay tabs.
      browser = undefined
      await Promise.all([closing, last?.then((started) => started.close())]).catch(() => undefined)
    },
  }
}

const emptyTab = (url: string): BrowserTab => ({
  tabId: randomUUID(),
  url,
  title: '',
  loading: false,
  canGoBack: false,
  canGoForward: false,
})

/** Files are for the user at this machine alone: whoever holds a mirror could walk through all of them. */
function allowedAddress(address: string, by: Opener): string {
  const url = parseUrl(address)
  const isAllowed =
    url?.protocol === 'http:' ||
    url?.protocol === 'https:' ||
    address === 'about:blank' ||
    (by === 'user' && url?.protocol === 'file:')
  if (!isAllowed) throw new HostError(422, 'address_refused', `The browser does not open "${address}".`)
  return url!.href
}
