import { join } from 'node:path'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { parseUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import type {
  BrowserDeviceEmulation,
  BrowserEvent,
  BrowserInternalPage,
  BrowserTabGroup,
} from '../../renderer/contracts/records/hosts/browser.ts'
import type { HostSocketFrameOf, PageSize } from '../../renderer/contracts/wire/frames.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { engineFolder } from '../chromium/engineFolder.ts'
import { findEngine } from '../chromium/findEngine.ts'
import type { Relay } from '../chromium/pipeClient.ts'
import { createAgentVision } from './agents/agentVision.ts'
import { followPageLog } from './agents/pageLog.ts'
import { createBrowserLife } from './browserLife.ts'
import { createBrowsingRecords } from './browsingRecords.ts'
import { capturePicture } from './capturePicture.ts'
import { downloadFolder } from './downloadFolder.ts'
import { createDownloads } from './downloads.ts'
import type { Cookie } from './import/importData.ts'
import { keepPdf } from './keepPdf.ts'
import { type LivePage, openLivePage } from './livePage.ts'
import type { PageTarget } from './pageBrowser.ts'
import { FIRST_PAGE_SIZE, pageMetrics } from './pageMetrics.ts'
import { createPagePicker } from './pagePicker.ts'
import { createPageViews } from './pageViews.ts'
import { keepPickedPicture } from './pickedPictures.ts'
import { createSharedTabs, emptyTab } from './sharedTabs.ts'
import { insertAgentTab, insertTab, moveTab, removeTab, ungroup } from './tabOrder.ts'

/**
 * Who opens an address. `user` sits at this machine, and is the only one who may open local files. `mirror`
 * is a remote client.
 */
type Opener = 'user' | 'mirror' | 'agent'

type OpenOptions = {
  activate?: boolean
  /**
   * Whether the main window shows the browser at once, before the page has started, which can take seconds.
   */
  reveal?: boolean
  groupId?: string
  /** The thread whose agent opens the tab. The tab joins that thread's group. */
  thread?: { id: string; title: string }
  by?: Opener
}

const SILENCE_MS = 3000
const ASK_AGAIN_MS = 300

type MirrorNews = HostSocketFrameOf<'browser-question' | 'browser-copied'>
export type TellMirror = (news: MirrorNews) => void
export type EmbeddedBrowser = ReturnType<typeof createEmbeddedBrowser>

/**
 * The browser tabs, which all desktop windows and remote clients of this host share. They outlast a restart
 * of the host. The page of such a restored tab only starts when it is needed.
 */
export function createEmbeddedBrowser({
  dataDir,
  store,
  signals,
  settings,
}: Pick<HostContext, 'dataDir' | 'store' | 'signals' | 'settings'>) {
  const pages = new Map<string, Promise<LivePage>>()
  /** Tabs whose page is still starting. Once started, the page loads the address that its tab has by then. */
  const starting = new Set<string>()
  /** Hung pages that were replaced. Their events no longer concern the tab. */
  const givenUp = new WeakSet<LivePage>()
  const sizes = new Map<string, PageSize>()
  /** One entry for each remote client that shows a tab. */
  const mirrors = new Set<{ tabId: string; tell?: TellMirror | undefined }>()
  const lossListeners = new Set<() => void>()
  /** Tabs in which an agent works. The agent answers their dialogs. */
  const attended = new Set<string>()
  /** Tabs that the user is closing. `isAsking` resolves to whether the page asks for confirmation. */
  const leaving = new Map<string, { isAsking: Promise<boolean>; settle(isAsking: boolean): void }>()
  let calledTo: string | undefined

  const tell = (value: BrowserEvent) => signals.notifyWindows({ name: 'onBrowserEvent', value })
  const records = createBrowsingRecords(store)
  const tabs = createSharedTabs(store, records)
  tabs.onChange((state) => tell({ type: 'state', state }))
  const views = createPageViews({
    async open(tabId, size) {
      sizes.set(tabId, size)
      const page = await livePage(tabId)
      measureAgain(tabId)
      return page
    },
    opened: (tabId) => pages.get(tabId),
  })
  const downloads = createDownloads({
    unfinishedDir: () => join(engineFolder(findEngine(), dataDir), 'browser', 'unfinished'),
    folder: downloadFolder(),
    tell(event) {
      tell(event)
      stopWhenUnused()
    },
  })

  const picker = createPagePicker({
    tabs,
    page: (tabId) => livePage(tabId),
    keep: (picture) => keepPickedPicture(dataDir, store, picture),
    onCancelled: () => tell({ type: 'picker-cancelled' }),
  })

  const tabOfPage = async (id: string) => {
    for (const [tabId, page] of pages) if ((await page.catch(() => undefined))?.id === id) return tabId
    return undefined
  }

  const tabOfProfile = async (profileId: string) => {
    for (const [tabId, page] of pages)
      if ((await page.catch(() => undefined))?.target.profileId === profileId) return tabId
    return undefined
  }

  const browser = createBrowserLife(dataDir, downloads, {
    onPopup: (target) => ignoreFailure(adoptPopup(target)),
    async onPageClosed(id, isStillRunning) {
      const tabId = await tabOfPage(id)
      if (tabId && isStillRunning()) forgetTab(tabId)
    },
    onLost(hasLasted) {
      // The browser has quit, and with it all pages. Those on screen restart now, unless it quit soon after
      // its start. The others restart when a client next shows their tab.
      pages.clear()
      if (!hasLasted) return
      views.lookAnew()
      for (const listener of lossListeners) listener()
    },
  })

  function stopWhenUnused() {
    if (pages.size === 0) browser.stop()
  }

  /**
   * Draws the user's attention to a tab in which an agent can't continue alone. The user may be looking at
   * another tab.
   */
  function callUser(tabId: string, isNeeded: boolean) {
    if (isNeeded === (calledTo === tabId)) return
    calledTo = isNeeded ? tabId : undefined
    tell({ type: 'tab-attention', tabId: calledTo ?? '' })
  }

  /**
   * Sends a message to the remote clients that show the tab and can answer its dialogs. Returns whether there
   * are any.
   */
  function tellMirrors(tabId: string, news: MirrorNews): boolean {
    const told = [...mirrors].filter((mirror) => mirror.tabId === tabId && mirror.tell)
    for (const { tell: tellMirror } of told) tellMirror?.(news)
    return told.length > 0
  }

  async function connectPage(tabId: string, target: PageTarget): Promise<LivePage> {
    let recordedTitle = ''
    const isOver = () => tabs.isClosed() || givenUp.has(page)
    const page = openLivePage(target, {
      onStatus(change) {
        if (isOver()) return
        tabs.update(tabId, change)
        const tab = tabs.find(tabId)
        if (!tab || !change.title || change.title === recordedTitle) return
        recordedTitle = change.title
        records.titled(tab.url, recordedTitle)
      },
      onArrived(url) {
        if (isOver()) return
        recordedTitle = ''
        records.visited(url)
      },
      onCursor: (cursor) => views.tell(tabId, { kind: 'cursor', cursor }),
      onCopied(text) {
        views.tell(tabId, { kind: 'copied', text })
        tellMirrors(tabId, { type: 'browser-copied', text })
      },
      onQuestion(question) {
        callUser(tabId, attended.has(tabId) && question?.kind === 'sign-in')
        // An agent has opened this file dialog, and provides the files itself. Don't show the user a file
        // picker.
        if (question?.kind === 'files' && attended.has(tabId) && !page.isUsers()) return
        // If the page asks for confirmation while the user is closing its tab, the window has already hidden
        // the tab, but now shows it again.
        const closing = question?.kind === 'leave' ? leaving.get(tabId) : undefined
        closing?.settle(true)
        // Remote clients only show a notice about a file dialog, because they can't provide files. So don't
        // count on them to answer it.
        const isMirrored =
          tellMirrors(tabId, { type: 'browser-question', question }) && question?.kind !== 'files'
        // A dialog that nobody can see would block the page forever, so answer it. Accept plain messages and
        // the question whether to leave the page, because that grants the page nothing. Cancel all other
        // dialogs.
        const isShown = views.viewersOf(tabId).length > 0 || isMirrored || closing
        if (question && !isShown && !attended.has(tabId))
          page.answer({ isAccepted: question.kind === 'alert' || question.kind === 'leave' })
        else views.tell(tabId, { kind: 'question', question })
      },
      onStuck: (url) => ignoreFailure(replacePage(tabId, page, url)),
    })
    if (target.profileId) followPageLog(target)
    await page.run()
    return page
  }

  /** Returns the tab's page, started if needed. */
  function livePage(tabId: string): Promise<LivePage> {
    if (tabs.require(tabId).internalPage)
      throw new HostError(409, 'internal_page', 'This tab shows no web page.')
    const known = pages.get(tabId)
    if (known) return known
    starting.add(tabId)
    const opening = openPage(tabId)
    pages.set(tabId, opening)
    opening.catch(() => {
      // If the browser has quit, another page may already be opening for this tab. Keep that one.
      if (pages.get(tabId) !== opening) return
      pages.delete(tabId)
      tabs.update(tabId, { loading: false })
    })
    return opening
  }

  const threadOf = (tabId: string) => {
    const { tabs: all, groups = [] } = tabs.read()
    const groupId = all.find((tab) => tab.tabId === tabId)?.groupId
    return groups.find(({ id }) => id === groupId)?.threadId
  }

  async function openPage(tabId: string): Promise<LivePage> {
    await browser.start()
    // Look up the thread only now, because the tab may have moved to another thread's group while the browser
    // started.
    const target = await browser.newPage(threadOf(tabId))
    try {
      const page = await connectPage(tabId, target)
      await measure(tabId, page)
      // If this page replaces one that crashed or hung, the tab's viewers still show the old page's last
      // picture. Send them pictures of the new one.
      for (const viewer of views.viewersOf(tabId)) page.stream.add(viewer)
      starting.delete(tabId)
      const { url } = tabs.require(tabId)
      if (url && url !== 'about:blank') ignoreFailure(page.navigate(url))
      return page
    } catch (error) {
      // The tab was closed while its page was starting, so close the page.
      ignoreFailure(browser.closePage(target.id))
      throw error
    }
  }

  /** Replaces a hung page. The tab continues at its new address, without the old page's history. */
  async function replacePage(tabId: string, page: LivePage, url: string) {
    if ((await pages.get(tabId)) !== page) return
    givenUp.add(page)
    pages.delete(tabId)
    tabs.update(tabId, { url, canGoBack: false, canGoForward: false })
    views.tell(tabId, { kind: 'question', question: null })
    tellMirrors(tabId, { type: 'browser-question', question: null })
    await livePage(tabId)
    await browser.closePage(page.id)
    for (const listener of lossListeners) listener()
  }

  async function adoptPopup(target: PageTarget) {
    const openerTabId = target.openerId && (await tabOfPage(target.openerId))
    const opener = openerTabId || (target.profileId && (await tabOfProfile(target.profileId)))
    const neighbour = opener || tabs.read().activeTabId || undefined
    // Don't put a page that uses the user's logins into an agent's group. Only the user may do that.
    const behind = neighbour && !target.profileId && threadOf(neighbour) ? undefined : neighbour
    const tab = emptyTab('about:blank')
    pages.set(tab.tabId, connectPage(tab.tabId, target))
    tabs.change((state) => {
      // A link that the user opens in a new tab has no known opener. Its tab stays in the background, because
      // the user wants to read on.
      const inserted = insertTab(state, tab, behind)
      // A page opened from an agent's tab must not replace the one that the user is reading.
      const isSeen = !target.profileId || state.activeTabId === openerTabId
      return target.openerId && isSeen ? { ...inserted, activeTabId: tab.tabId } : inserted
    })
    try {
      const page = await livePage(tab.tabId)
      if (!target.openerId) await page.catchUp()
      await measure(tab.tabId, page)
    } catch (error) {
      // The page closed as soon as it had opened, so remove its tab.
      forgetTab(tab.tabId)
      throw error
    }
  }

  async function measure(tabId: string, page: LivePage) {
    const { zoomFactor, deviceEmulation } = tabs.require(tabId)
    const isMirrored = [...mirrors].some((mirror) => mirror.tabId === tabId)
    const size = sizes.get(tabId) ?? FIRST_PAGE_SIZE
    const { told, drawn, density } = pageMetrics(size, {
      zoom: zoomFactor,
      emulated: deviceEmulation,
      isMirrored,
    })
    await colour(tabId, page)
    await page.target.send('Emulation.setDeviceMetricsOverride', told)
    page.stream.density = density
    // This command stops the browser from sending small pictures of a zoomed page, which look blurred. The
    // protocol has deprecated it, so ignore the error of browsers that no longer have it.
    await page.target.send('Emulation.setVisibleSize', drawn).catch(() => undefined)
    // Request another picture. While the page's size was changing, the browser may have sent none, or only
    // one from before `density` was set.
    page.stream.drawAnew()
    await page.target.send('Emulation.setTouchEmulationEnabled', { enabled: deviceEmulation?.touch ?? false })
  }

  async function colour(tabId: string, page: LivePage) {
    const value = sizes.get(tabId)?.appearance
    const features = [{ name: 'prefers-color-scheme', value }]
    if (value) await page.target.send('Emulation.setEmulatedMedia', { features })
  }

  /**
   * Applies the tab's current size. Doesn't wait, because a page that hangs in a script applies no size until
   * the script ends.
   */
  function measureAgain(tabId: string) {
    const page = pages.get(tabId)
    if (page) ignoreFailure(page.then((opened) => measure(tabId, opened)))
  }

  /**
   * Removes a tab, but doesn't close its page. Called when the user closes a tab, and when a page closes
   * itself.
   */
  function forgetTab(tabId: string) {
    leaving.get(tabId)?.settle(false)
    picker.cancel(tabId)
    pages.delete(tabId)
    sizes.delete(tabId)
    tabs.change((state) => removeTab(state, tabId))
    stopWhenUnused()
  }

  function closeTab(tabId: string) {
    const page = pages.get(tabId)
    if (page) ignoreFailure(page.then(({ id }) => browser.closePage(id)))
    // Removing the last tab stops the browser, so let it receive the command to close the page first.
    const forget = () => forgetTab(tabId)
    if (page && pages.size === 1) void page.then(forget, forget)
    else forget()
  }

  const isWatched = (tabId: string) =>
    views.viewersOf(tabId).length > 0 || [...mirrors].some((mirror) => mirror.tabId === tabId)

  /** Closes the tab, unless its page asks for confirmation, for instance because of unsaved input. */
  async function closeUnlessAsked(tabId: string) {
    const page = starting.has(tabId) ? undefined : await pages.get(tabId)?.catch(() => undefined)
    if (!page || !(await asksToStay(tabId, page))) return closeTab(tabId)
    tabs.change((state) => ({ ...state, activeTabId: tabId }))
    throw new HostError(409, 'page_asks', 'The page asks you to confirm before it closes.')
  }

  /**
   * Whether the page asks for confirmation before it closes. A page that doesn't answer hangs in a script,
   * and counts as not asking.
   */
  async function asksToStay(tabId: string, page: LivePage): Promise<boolean> {
    const question = page.question()
    if (question) return question.kind === 'leave'
    // Two windows may close the same tab. The page asks only once, so both wait for the same answer.
    const known = leaving.get(tabId)
    if (known) return known.isAsking
    let settle = (_isAsking: boolean): void => undefined
    const isAsking = new Promise<boolean>((resolve) => (settle = resolve))
    leaving.set(tabId, { isAsking, settle })
    setTimeout(settle, SILENCE_MS, false).unref()
    // The browser ignores this command for a moment after the user has chosen to stay on the page, so repeat
    // it.
    const ask = () => ignoreFailure(page.target.send('Page.close'))
    const asking = setInterval(ask, ASK_AGAIN_MS)
    ask()
    return isAsking.finally(() => {
      clearInterval(asking)
      leaving.delete(tabId)
    })
  }

  async function navigate(tabId: string, url: string, by: Opener = 'user') {
    const address = allowedAddress(url, by)
    const { internalPage } = tabs.require(tabId)
    // The tab shows an internal page, such as the list of downloads, or its page hasn't started yet. In both
    // cases, the page loads the tab's address once it has started.
    if (internalPage || !pages.has(tabId) || starting.has(tabId)) {
      tabs.update(tabId, { internalPage: undefined, url: address, loading: true })
      await livePage(tabId)
      return
    }
    // A server may never answer, and the user must be able to go elsewhere meanwhile. So only wait for the
    // page to start, not to load the address.
    const page = await livePage(tabId)
    ignoreFailure(page.navigate(address))
  }

  /**
   * Returns an open tab that already shows this address of a local server. Developers follow the same link
   * all day, and would otherwise end up with a row of equal tabs.
   */
  const findOwnPage = (address: string, { activate, groupId, by }: OpenOptions) =>
    activate === false || groupId || by === 'agent' || !OWN_SERVER.test(address)
      ? undefined
      : tabs.read().tabs.find(({ tabId, url }) => url === address && !threadOf(tabId))

  /** Shows the browser in the way that the user has chosen for links. */
  const reveal = () => tell({ type: 'open-panel', mode: settings.read().browser.linkPresentationMode })
  /**
   * Shows the browser on the next tick, when windows have been notified of a new tab. Any earlier, they would
   * find the browser empty and open another tab.
   */
  const revealTold = () => void setImmediate(reveal)

  async function open(url: string | undefined, how: OpenOptions) {
    const address = allowedAddress(url || 'about:blank', how.by ?? 'user')
    const known = findOwnPage(address, how)
    if (known) {
      tabs.change((state) => ({ ...state, activeTabId: known.tabId }))
      if (how.reveal) revealTold()
      await navigate(known.tabId, address, how.by)
      return tabs.require(known.tabId)
    }
    const tab = { ...emptyTab(address), loading: true }
    tabs.change((state) => {
      const inserted = how.thread
        ? insertAgentTab(state, tab, how.thread)
        : insertTab(state, how.groupId ? { ...tab, groupId: how.groupId } : tab)
      return how.activate === false ? inserted : { ...inserted, activeTabId: tab.tabId }
    })
    if (how.reveal) revealTold()
    try {
      await livePage(tab.tabId)
    } catch (error) {
      forgetTab(tab.tabId)
      throw error
    }
    return tabs.require(tab.tabId)
  }

  return {
    state: tabs.read,
    records,
    downloads,
    views,
    page: livePage,
    /** Returns the thread whose agent may use the tab. */
    threadOf,
    /** Lets an agent answer the page's dialogs, until `leave` is called. */
    attend: (tabId: string) => void attended.add(tabId),
    leave(tabId: string) {
      attended.delete(tabId)
      const page = pages.get(tabId)
      // If nobody is left to answer the page's dialog, dismiss it.
      if (page && !views.viewersOf(tabId).length)
        ignoreFailure(page.then((left) => left.answer({ isAccepted: false })))
    },
    vision: createAgentVision({ find: tabs.find, page: livePage }),
    tell,
    changed: tabs.changed,
    /**
     * Registers a listener for changes of the tabs. Only needed for remote clients, such as browsers and
     * phones: this machine's windows are notified anyway.
     */
    onChange: tabs.onChange,
    /**
     * Registers a listener for pages that were lost in a crash, or replaced because they hung. Viewers must
     * then attach to their tabs again.
     */
    onPagesLost: (listener: () => void) => void lossListeners.add(listener),

    open,
    /** Makes the main window show the browser. */
    reveal,
    closeTab,
    closeUnlessAsked,
    activate(tabId: string) {
      tabs.require(tabId)
      tabs.change((state) => ({ ...state, activeTabId: tabId }))
    },
    move: (tabId: string, targetTabId: string, position: 'before' | 'after') =>
      tabs.change((state) => moveTab(state, tabId, targetTabId, position)),
    navigate,
    openInternal(page: BrowserInternalPage) {
      tabs.change((state) => {
        const shown = state.tabs.find(({ internalPage }) => internalPage === page)
        if (shown) return { ...state, activeTabId: shown.tabId }
        const tab = { ...emptyTab(''), internalPage: page }
        return { ...insertTab(state, tab), activeTabId: tab.tabId }
      })
    },

    async capture(tabId: string): Promise<Uint8Array> {
      return capturePicture((await livePage(tabId)).target)
    },
    /**
     * Saves the page as a PDF. The browser runs without windows and can't print, so the user prints the PDF
     * from the system's viewer.
     */
    async savePdf(tabId: string): Promise<string> {
      const { target } = await livePage(tabId)
      const { data } = await target.send<{ data: string }>('Page.printToPDF', { printBackground: true })
      return keepPdf(dataDir, Buffer.from(data, 'base64'))
    },

    async zoom(tabId: string, zoomFactor: number) {
      tabs.update(tabId, { zoomFactor })
      await measure(tabId, await livePage(tabId))
    },
    async emulate(tabId: string, emulation: BrowserDeviceEmulation | null) {
      tabs.update(tabId, { deviceEmulation: emulation ?? undefined })
      await measure(tabId, await livePage(tabId))
    },

    updateGroup: (groupId: string, change: Partial<BrowserTabGroup>) =>
      tabs.change((state) => ({
        ...state,
        groups: state.groups.map((group) => (group.id === groupId ? { ...group, ...change } : group)),
      })),
    ungroup: (groupId: string) => tabs.change((state) => ungroup(state, groupId)),
    closeGroup(groupId: string) {
      for (const tab of tabs.read().tabs)
        if (tab.groupId === groupId) ignoreFailure(closeUnlessAsked(tab.tabId))
    },

    /** Closes the tabs of the thread's agent. Tabs that the user has handed to the agent stay open. */
    async forgetThread(threadId: string): Promise<void> {
      const group = tabs.read().groups?.find((each) => each.threadId === threadId)
      if (!group) return
      const ofAgent = tabs.read().tabs.filter(({ groupId }) => groupId === group.id)
      for (const { tabId } of ofAgent) {
        const page = await pages.get(tabId)?.catch(() => undefined)
        if (page && !page.target.profileId) continue
        // The page may ask for confirmation before it closes, because of what the agent has filled in. Only a
        // user who sees the page can answer that, so close other pages without asking.
        if (isWatched(tabId)) ignoreFailure(closeUnlessAsked(tabId))
        else closeTab(tabId)
      }
      tabs.change((state) => ungroup(state, group.id))
    },

    pick: picker.pick,
    cancelPick: () => picker.cancel(),

    setExtracted: tabs.setExtracted,
    /**
     * Adds cookies for pages that the user opens. Agents' pages have separate cookies. Returns how many the
     * browser accepted.
     */
    async addCookies(cookies: Cookie[]): Promise<number> {
      const started = await browser.start()
      const adding = cookies.map((cookie) => started.send('Storage.setCookies', { cookies: [cookie] }))
      const added = await Promise.allSettled(adding)
      stopWhenUnused()
      return added.filter(({ status }) => status === 'fulfilled').length
    },
    async inspect(tabId: string, relay: Relay) {
      const page = await livePage(tabId)
      const { take, end } = await (await browser.start()).inspect(page.id, relay)
      const colourAgain = () => ignoreFailure(colour(tabId, page))
      return {
        take(message: string) {
          take(message)
          // The developer tools have just reset the page's colour scheme, so apply the user's again. They
          // also reset it when they close.
          if (message.includes('"prefers-color-scheme","value":""')) colourAgain()
        },
        end() {
          end()
          colourAgain()
        },
      }
    },
    setInspected: (tabId: string, devToolsOpen: boolean) =>
      tabs.update(tabId, { devToolsOpen: devToolsOpen || undefined }),

    /**
     * Registers a remote client that shows the tab, and returns a function that unregisters it. The client's
     * size applies only while no window on this machine shows the page: the page must not shrink in front of
     * the user.
     */
    mirror(tabId: string, size?: PageSize, tellMirror?: TellMirror): () => void {
      const mirror = { tabId, tell: tellMirror }
      mirrors.add(mirror)
      if (size && views.viewersOf(tabId).length === 0) sizes.set(tabId, size)
      measureAgain(tabId)
      return () => {
        mirrors.delete(mirror)
        measureAgain(tabId)
      }
    },
    async attachView(viewId: number, tabId: string) {
      tabs.require(tabId)
      await views.attach(viewId, tabId)
    },
    pageOfView(viewId: number): Promise<LivePage> {
      const tabId = views.tabOf(viewId)
      if (!tabId) throw new HostError(409, 'no_page', 'No page is shown here.')
      return livePage(tabId)
    },

    async close() {
      picker.cancel()
      tabs.close()
      // End the browser only after `tabs.close` has saved the tabs. If a page is still starting when the
      // browser ends, its tab may be removed.
      await browser.end()
    },
  }
}

/** Addresses that a program on this machine serves. */
const OWN_SERVER = /^https?:\/\/(?:(?:[\w-]+\.)*localhost|127(?:\.\d+){3}|0\.0\.0\.0|\[::1?\])[:/]/

/** Only the user at this machine may open files. Otherwise, any remote client could browse all of them. */
function allowedAddress(address: string, by: Opener): string {
  const url = parseUrl(address)
  const isAllowed =
    url?.protocol === 'http:' ||
    url?.protocol === 'https:' ||
    address === 'about:blank' ||
    (by === 'user' && url?.protocol === 'file:')
  if (!isAllowed) throw new HostError(422, 'address_refused', `The browser can't open "${address}".`)
  return url!.href
}
