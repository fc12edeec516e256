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
  /** Its tab as it is now. */
  tab(): BrowserTab
}

const ARRIVE_LIMIT_MS = 15_000
const LOOK_MS = 50
/** What a press sets off has begun by then. */
const REACT_MS = 150

/** The name of a tab for agents: whole ids cost words. */
export const shortTab = (tabId: string) => tabId.slice(0, 8)

const originOf = ({ url }: BrowserTab) => (url && url !== 'about:blank' ? new URL(url).origin : '')

/**
 * The browser as one thread's agent may use it: the tabs of the thread's group, which it opened or the user put there.
 * What it throws is meant for the agent.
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
  /** Of tabs that run with the user's sign-ins: the site for which the user has handed them over. */
  readonly #sites = new Map<string, string>()

  /** `folder` tells where the thread works now. */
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

  /** By the user, in the list of this server's tools. */
  isSwitchedOff(tool: string): boolean {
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

  /** What is going on, for those who watch the agent. */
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
    // It takes the place of its own pages, never of what the user reads.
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

  /** Its page, ready to be used. */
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

  /** Whether the user has pressed or typed something there since the agent's last call. */
  takeUse({ page }: UsedPage): boolean {
    const isUsed = this.#usedAt > 0 && page.usedAt() > this.#usedAt
    this.#usedAt = Date.now()
    return isUsed
  }

  /** The names of the files that the page has offered since this was asked last. */
  takeOffers({ page }: UsedPage): string[] {
    const news = this.#host.browser.downloads.heldOf(page.id).filter(({ id }) => !this.#toldFiles.has(id))
    for (const { id } of news) this.#toldFiles.add(id)
    return news.map(({ filename }) => filename)
  }

  /** For a page that wants files: one a line, all of the folder in which the thread works. */
  async projectFiles(lines: string): Promise<string[]> {
    const root = await realpath(this.#folder())
    const names = lines.split('\n').filter((line) => line.trim())
    if (names.length === 0) throw new Error('Name a file, by its path in your working folder.')
    return Promise.all(
      names.map(async (name) => {
        const path = await realpath(resolve(root, name.trim())).catch(() => undefined)
        if (!path || !(await stat(path)).isFile()) throw new Error(`There is no file ${name}.`)
        if (!isInside(root, path)) throw new Error(`${name} is not in your working folder.`)
        // That folder may be the user's home, with keys and tokens in it. No page is to talk an agent out of these.
        if (/(?:^|[/\\])\./.test(relative(root, path)))
          throw new Error('Hidden files are not for web pages. The user can choose them in the browser.')
        return path
      }),
    )
  }

  /** Until the page that was asked for is there, or what a press has set off. */
  async arrive({ tab, page }: UsedPage): Promise<void> {
    await wait(REACT_MS)
    const limit = Date.now() + ARRIVE_LIMIT_MS
    // A busy machine has not begun yet. The page answers this after all that it has to do by now, or goes.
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
