import { realpath, stat } from 'node:fs/promises'
import { relative, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { parseUrl } from '../../../renderer/contracts/helpers/parseUrl.ts'
import type { BrowserTab } from '../../../renderer/contracts/records/hosts/browser.ts'
import type { BrowserSettings } from '../../../renderer/contracts/settings/settingsGroups.ts'
import { isInside } from '../../files/projectPath.ts'
import type { HostContext } from '../../hostContext.ts'
import type { LivePage } from '../livePage.ts'
import { followPageLog, type PageLog } from './pageLog.ts'

export type UsedPage = {
  page: LivePage
  log: PageLog
  /** Returns the tab's current state. Throws if the agent may no longer use the tab. */
  tab(): BrowserTab
}

const ARRIVE_LIMIT_MS = 15_000
const LOOK_MS = 50
/** How long to wait after a click until the page has begun to react. */
const REACT_MS = 150

/** The short name by which agents refer to a tab. Whole ids would cost them tokens. */
export const shortTab = (tabId: string) => tabId.slice(0, 8)

const originOf = ({ url }: BrowserTab) => (url && url !== 'about:blank' ? new URL(url).origin : '')

/**
 * The browser as one thread's agent may use it: only the tabs in the thread's group, which the agent opened
 * or the user put there. The agent gets the messages of thrown errors.
 */
export class AgentBrowser {
  readonly #host: Pick<HostContext, 'browser' | 'catalog' | 'settings'>
  readonly #threadId: string
  readonly #folder: () => string
  readonly #closing = new AbortController()
  readonly closed = this.#closing.signal
  #currentId: string | undefined
  #isPaused = false
  #usedAt = 0
  readonly #attended = new Set<string>()
  readonly #toldFiles = new Set<string>()
  /**
   * The origin of each tab that the user has handed to the agent. In such a tab, the agent acts with the
   * user's logins, so it may visit no other site.
   */
  readonly #sites = new Map<string, string>()

  /** `folder` returns the thread's current working folder. */
  constructor(
    host: Pick<HostContext, 'browser' | 'catalog' | 'settings'>,
    threadId: string,
    folder: () => string,
  ) {
    this.#host = host
    this.#threadId = threadId
    this.#folder = folder
  }

  get settings(): BrowserSettings {
    return this.#host.settings.read().browser
  }

  /** Whether the user has disabled this tool in the settings. */
  isDisabled(tool: string): boolean {
    return this.#host.settings.read().disabledBuiltInMcpTools.browser?.includes(tool) === true
  }

  get current(): string | undefined {
    return this.tabs().some(({ tabId }) => tabId === this.#currentId)
      ? this.#currentId
      : this.tabs()[0]?.tabId
  }

  get usersTabCount(): number {
    return this.#host.browser.state().tabs.length - this.tabs().length
  }

  tabs(): BrowserTab[] {
    const { browser } = this.#host
    return browser.state().tabs.filter(({ tabId }) => browser.threadOf(tabId) === this.#threadId)
  }

  /** Records the agent's current tool call, for clients that watch the agent. */
  note(toolName: string, status: 'running' | 'done' | 'error'): void {
    this.#host.browser.vision.note(this.#threadId, { toolName, status, tabId: this.current })
  }

  pause(isPaused: boolean): void {
    this.#isPaused = isPaused
  }

  requireEnabled(): void {
    this.closed.throwIfAborted()
    if (this.#isPaused) throw new Error('You have given the browser back. Call enable first.')
  }

  async open(url: string | undefined, show: boolean): Promise<BrowserTab> {
    const { browser, catalog } = this.#host
    const { activeTabId } = browser.state()
    // Unless the agent asks to show the new tab, the tab may only replace the agent's own page on screen, and
    // not one that the user is reading.
    const isFree = activeTabId === null || browser.threadOf(activeTabId) === this.#threadId
    const thread = { id: this.#threadId, title: catalog.thread(this.#threadId)?.title ?? '' }
    const tab = await browser.open(url, {
      activate: show || isFree,
      reveal: show,
      thread,
      by: 'agent',
    })
    this.#currentId = tab.tabId
    return tab
  }

  navigate(tabId: string, url: string): Promise<void> {
    const site = this.#sites.get(tabId)
    if (site !== undefined && parseUrl(url)?.origin !== site)
      throw new Error(
        'The user has handed you this tab for its site alone. Open other addresses in a new tab.',
      )
    return this.#host.browser.navigate(tabId, url, 'agent')
  }

  show(tabId: string): void {
    this.#host.browser.activate(tabId)
    this.#host.browser.reveal()
  }

  closeTab(tabId: string): void {
    this.#host.browser.closeTab(tabId)
  }

  find(name: string | undefined): BrowserTab {
    const own = this.tabs()
    const tab = own.find(({ tabId }) => (name ? tabId.startsWith(name) : tabId === this.current))
    if (!tab)
      throw new Error(
        name ? 'None of your tabs is called so. See list_tabs.' : 'You have no tab yet. Open a page first.',
      )
    if (tab.internalPage || tab.url.startsWith('file:')) throw new Error('This tab is closed to you.')
    return tab
  }

  /** Returns the tab's page, started if needed. */
  async use(name: string | undefined): Promise<UsedPage> {
    const { browser } = this.#host
    const { tabId } = this.find(name)
    const page = await browser.page(tabId)
    const isUsers = page.target.profileId === undefined
    if (isUsers && !this.#sites.has(tabId)) this.#sites.set(tabId, originOf(this.find(tabId)))
    const tab = () => {
      const now = this.find(tabId)
      if (isUsers && this.#sites.get(tabId) !== originOf(now))
        throw new Error('This tab of the user has gone to another site, which was not handed to you.')
      return now
    }
    tab()
    this.#currentId = tabId
    this.#attended.add(tabId)
    browser.attend(tabId)
    return { page, tab, log: followPageLog(page.target) }
  }

  /** Whether the user has clicked or typed in the page since the agent's last call. */
  wasUsedSinceLastCall({ page }: UsedPage): boolean {
    const isUsed = this.#usedAt > 0 && page.usedAt() > this.#usedAt
    this.#usedAt = Date.now()
    return isUsed
  }

  /** Returns the names of the files that the page has offered for download since the last call. */
  takeOffers({ page }: UsedPage): string[] {
    const news = this.#host.browser.downloads.heldOf(page.id).filter(({ id }) => !this.#toldFiles.has(id))
    for (const { id } of news) this.#toldFiles.add(id)
    return news.map(({ filename }) => filename)
  }

  /**
   * Returns the paths of files to upload. `lines` has one path per line, all inside the thread's working
   * folder.
   */
  async projectFiles(lines: string): Promise<string[]> {
    const root = await realpath(this.#folder())
    const names = lines.split('\n').filter((line) => line.trim())
    if (names.length === 0) throw new Error('Name a file, by its path in your working folder.')
    return Promise.all(
      names.map(async (name) => {
        const path = await realpath(resolve(root, name.trim())).catch(() => undefined)
        if (!path || !(await stat(path)).isFile()) throw new Error(`There is no file ${name}.`)
        if (!isInside(root, path)) throw new Error(`${name} is not in your working folder.`)
        // Refuse hidden files. The working folder may be the user's home, where these contain keys and
        // tokens, and a page could trick the agent into uploading them.
        if (/(?:^|[/\\])\./.test(relative(root, path)))
          throw new Error('Hidden files are not for web pages. The user can choose them in the browser.')
        return path
      }),
    )
  }

  /** Waits until the requested page has loaded, or the page has reacted to a click. */
  async arrive({ tab, page }: UsedPage): Promise<void> {
    await wait(REACT_MS)
    const limit = Date.now() + ARRIVE_LIMIT_MS
    // A busy machine may take a while to start loading, and `loading` isn't set yet then. So also wait for a
    // script in the page. It ends when the page has finished its pending work, or fails when another page
    // replaces it.
    let isBusy = true
    const isDone = () => (isBusy = false)
    void page.call('() => new Promise((done) => setTimeout(done))').then(isDone, isDone)
    while ((tab().loading || isBusy) && !page.question() && Date.now() < limit) await wait(LOOK_MS)
    const failure = page.failure()
    if (failure) throw new Error(`The page could not be opened: ${failure}`)
  }

  close(): void {
    this.#closing.abort()
    const { browser } = this.#host
    for (const tabId of this.#attended) browser.leave(tabId)
  }
}
