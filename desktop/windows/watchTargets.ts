import { randomUUID } from 'node:crypto'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { DEVICE_WINDOW_ADDRESS } from '../../renderer/contracts/shell/windows.ts'
import type { PipeClient } from '../../host/chromium/pipeClient.ts'

/** The browser's page for extensions. Only there can a shortcut be set that works in every program. */
export const EXTENSIONS_PAGE = 'chrome://extensions'

type TargetInfo = { targetId: string; type: string; subtype?: string; url: string }

export type Targets = {
  /** Waits for the window with this blank page, and resolves to the window's id. */
  expect(address: string): Promise<string>
  closed(targetId: string): Promise<void>
}

/** How long a new window may take to report its address. */
const UNDECIDED_LIMIT_MS = 5000
const OPEN_LIMIT_MS = 30_000

/**
 * Creates a unique address for a blank page. By this address, the desktop shell recognizes the window that it
 * has just requested.
 */
export const newBlankAddress = (origin: string): string => `${origin}/desktop/blank.html?${randomUUID()}`

/**
 * Finds the windows that the desktop shell has opened, and closes all others that appear in the same browser.
 * Starts with the first call of `expect`.
 */
export function watchTargets(engine: PipeClient, onForeign: (address: string) => void): Targets {
  const expected = new Map<string, (targetId: string) => void>()
  const decided = new Map<string, { closed: Promise<void>; onClosed(): void }>()
  /**
   * Ids of windows that one of our pages has opened, and whose content that page writes itself. They stay
   * open until they load another page.
   */
  const filled = new Set<string>()
  let watching: Promise<unknown> | undefined

  function decide(targetId: string) {
    let onClosed = () => {}
    const closed = new Promise<void>((resolve) => (onClosed = resolve))
    decided.set(targetId, { closed, onClosed })
  }

  function close(targetId: string) {
    if (decided.has(targetId) || filled.has(targetId)) return
    decide(targetId)
    ignoreFailure(engine.send('Target.closeTarget', { targetId }))
  }

  function closeUnlessOurs(targetId: string) {
    setTimeout(
      () => (expected.size > 0 ? closeUnlessOurs(targetId) : close(targetId)),
      UNDECIDED_LIMIT_MS,
    ).unref()
  }

  function look({ targetInfo: { targetId, type, subtype, url } }: { targetInfo: TargetInfo }) {
    if (type !== 'page' || subtype || decided.has(targetId)) return
    // Ignore developer tools and the page for extensions: the desktop shell has opened these itself.
    if (url.startsWith('devtools:') || url.startsWith(EXTENSIONS_PAGE)) return
    filled.delete(targetId)
    const adopt = expected.get(url)
    if (adopt) {
      decide(targetId)
      adopt(targetId)
    } else if (url === DEVICE_WINDOW_ADDRESS) filled.add(targetId)
    else if (url === '' || url === 'about:blank') closeUnlessOurs(targetId)
    else {
      close(targetId)
      onForeign(url)
    }
  }

  engine.on('Target.targetCreated', look)
  engine.on('Target.targetInfoChanged', look)
  engine.on('Target.targetDestroyed', ({ targetId }: { targetId: string }) => {
    decided.get(targetId)?.onClosed()
    decided.delete(targetId)
    filled.delete(targetId)
  })

  return {
    expect: (address) =>
      new Promise<string>((resolve, reject) => {
        expected.set(address, resolve)
        setTimeout(() => reject(new Error('The window did not open.')), OPEN_LIMIT_MS).unref()
        watching ??= engine.send('Target.setDiscoverTargets', { discover: true }).catch(reject)
      }).finally(() => expected.delete(address)),
    closed: (targetId) => decided.get(targetId)?.closed ?? Promise.resolve(),
  }
}
