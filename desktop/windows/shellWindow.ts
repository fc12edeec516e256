import type { WindowKind } from '../../renderer/contracts/shell/windows.ts'
import type { Link } from '../link/serveLink.ts'
import { HELD_FILES } from '../preload/preloadValues.ts'
import type { Area } from './boundsWithinReach.ts'
import type { Target } from './guardWindow.ts'
import type { Bounds, LiveBounds } from './savedBounds.ts'

/**
 * A window of the desktop shell. The object exists as soon as the window is requested, and its methods wait
 * until there is a real one.
 */
export class ShellWindow {
  readonly kind: WindowKind
  /** Distinguishes windows of the same kind. This is the id of the thread or side chat. */
  readonly key: string
  /** Resolves when the window has been moved to its place, or when that has failed. */
  placed: Promise<void> = Promise.resolve()
  readonly #target: Promise<Target>
  #link: Link | undefined
  #put = { left: 0, top: 0, aside: 0 }
  #held: { name: string; value: unknown }[] = []

  constructor(kind: WindowKind, key: string, target: Promise<Target>) {
    this.kind = kind
    this.key = key
    this.#target = target
  }

  get link(): Link | undefined {
    return this.#link
  }

  useLink(link: Link): void {
    this.#link?.close()
    this.#link = link
  }

  /** Sends an event that must not be lost: it is kept until the page has a listener. */
  deliver(name: string, value: unknown): void {
    if (this.#link?.hears(name)) this.#link.send(name, value)
    else this.#held.push({ name, value })
  }

  deliverHeld(): void {
    for (const { name, value } of this.#held.splice(0)) this.deliver(name, value)
  }

  async opened(): Promise<void> {
    await this.#target
  }

  async focus(): Promise<void> {
    if (await this.isMinimized()) await this.#setBounds({ windowState: 'normal' })
    await this.#send('Page.bringToFront')
  }

  async hasFocus(): Promise<boolean> {
    const { result } = await this.#send<{ result: { value: boolean } }>('Runtime.evaluate', {
      expression: 'document.hasFocus()',
    })
    return result.value
  }

  async isMinimized(): Promise<boolean> {
    return (await this.bounds()).windowState === 'minimized'
  }

  async minimize(): Promise<void> {
    // Minimize the window only after it has been moved to its place, because moving would restore it.
    await this.placed
    await this.#setBounds({ windowState: 'minimized' })
  }

  async bounds(): Promise<LiveBounds> {
    return (await this.#frame()).bounds
  }

  /**
   * Returns the position to save for the next window of this kind. If this window was moved aside when it
   * opened, so that it didn't cover another one, that offset is subtracted, unless the user has moved the
   * window since.
   */
  async boundsToKeep(): Promise<LiveBounds> {
    const bounds = await this.bounds()
    const { left, top, aside } = this.#put
    return bounds.left === left && bounds.top === top
      ? { ...bounds, left: left - aside, top: top - aside }
      : bounds
  }

  /** Moves the window. `aside` is an offset to the right and down, if another window has the same place. */
  async place({ isMaximized, left, top, ...size }: Bounds, aside = 0): Promise<void> {
    // First make the window neither maximized nor minimized, because the browser only changes the size of a
    // normal window. It may have opened this one in another state.
    if ((await this.bounds()).windowState !== 'normal') await this.#setBounds({ windowState: 'normal' })
    await this.#setBounds({
      ...size,
      ...(left !== undefined && { left: left + aside }),
      ...(top !== undefined && { top: top + aside }),
    })
    const { left: x, top: y } = await this.bounds()
    this.#put = { left: x, top: y, aside }
    if (isMaximized) await this.#setBounds({ windowState: 'maximized' })
  }

  /**
   * Returns the area of the screen. Undefined if there are several screens, because a page only knows its
   * own.
   */
  async onlyScreen(): Promise<Area | undefined> {
    const { result } = await this.#send<{ result: { value?: Area } }>('Runtime.evaluate', {
      expression: `screen.isExtended === false
        ? { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight }
        : undefined`,
      returnByValue: true,
    })
    return result.value
  }

  async reload(): Promise<void> {
    await this.#send('Page.reload')
  }

  /**
   * Closes the window without letting the page ask for confirmation. The page can still save its last
   * changes.
   */
  async close(): Promise<void> {
    await this.#send('Target.closeTarget', { targetId: (await this.#target).id })
  }

  /** Like the window's close button, lets the page ask the user for confirmation first. */
  async askToClose(): Promise<void> {
    await this.#send('Page.close')
  }

  /** Runs a script as if the user had just clicked. Otherwise, a page may not open dialogs and windows. */
  async runWithUserActivation(expression: string): Promise<void> {
    await this.#send('Runtime.evaluate', { expression, userGesture: true })
  }

  async pathOfHeldFile(number: number): Promise<string> {
    const { result } = await this.#send<{ result: { objectId: string } }>('Runtime.evaluate', {
      expression: `window[Symbol.for('${HELD_FILES}')].get(${Number(number)})`,
    })
    const file = { objectId: result.objectId }
    const { path } = await this.#send<{ path: string }>('DOM.getFileInfo', file)
    await this.#send('Runtime.releaseObject', file)
    return path
  }

  async capture(area: Area): Promise<Uint8Array> {
    const clip = { ...area, scale: 1 }
    return Buffer.from(
      (await this.#send<{ data: string }>('Page.captureScreenshot', { clip })).data,
      'base64',
    )
  }

  #frame(): Promise<{ windowId: number; bounds: LiveBounds }> {
    return this.#send('Browser.getWindowForTarget')
  }

  async #setBounds(bounds: Partial<LiveBounds>): Promise<void> {
    await this.#send('Browser.setWindowBounds', { windowId: (await this.#frame()).windowId, bounds })
  }

  async #send<Result>(method: string, params?: object): Promise<Result> {
    return (await this.#target).send<Result>(method, params)
  }
}
