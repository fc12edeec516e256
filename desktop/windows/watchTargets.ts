import { randomUUID } from 'node:crypto'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { DEVICE_WINDOW_ADDRESS } from '../../renderer/contracts/shell/windows.ts'
import type { PipeClient } from '../../host/chromium/pipeClient.ts'

/** Hidden, it sets the key that works in every program. */
export const EXTENSIONS_PAGE = 'chrome://extensions'

type TargetInfo = { targetId: string; type: string; subtype?: string; url: string }

export type Targets = {
  /** The id of the window that shows this blank page, once there is one. */
  expect(address: string): Promise<string>
  /** Resolves when the window has closed. */
  closed(targetId: string): Promise<void>
}

/** How long a new window may take to say what it shows. */
const UNDECIDED_LIMIT_MS = 5000
const OPEN_LIMIT_MS = 30_000

/** The address by which the shell knows a window of its own. */
export const newBlankAddress = (origin: string): string => `${origin}/desktop/blank.html?${randomUUID()}`

/** Tells our windows from all others, which are closed. Watching begins with the first `expect`. */
export function watchTargets(engine: PipeClient, onForeign: (address: string) => void): Targets {
  const expected = new Map<string, (targetId: string) => void>()
  const decided = new Map<string, { closed: Promise<void>; onClosed(): void }>()
  /** Windows that a page of ours fills, for as long as they show nothing else. */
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
    // Pages of the browser's own that we opened.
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
