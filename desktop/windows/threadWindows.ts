import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { ThreadWindowInfo } from '../../renderer/contracts/shell/windows.ts'
import type { Windows } from './openWindows.ts'
import type { ShellWindow } from './shellWindow.ts'

export type ThreadWindows = ReturnType<typeof createThreadWindows>

/** Threads in windows of their own, with at most one window for each thread. */
export function createThreadWindows(windows: () => Windows) {
  const shown = new WeakMap<ShellWindow, ThreadWindowInfo>()
  const ids = () =>
    windows()
      .all('thread')
      .map(({ key }) => key)

  function tellChange() {
    for (const { link } of windows().all()) link?.send('onThreadWindowsChanged', { threadIds: ids() })
  }

  return {
    ids,
    tellChange,
    infoOf: (window: ShellWindow) => shown.get(window) ?? null,
    async open(info: ThreadWindowInfo) {
      const opening = windows().show('thread', info.threadId)
      shown.set(windows().find('thread', info.threadId)!, info)
      tellChange()
      await opening
    },
    async focus(threadId: string) {
      const window = windows().find('thread', threadId)
      await window?.focus()
      return window !== undefined
    },
    async close(threadId: string) {
      const { find, gone } = windows()
      const window = find('thread', threadId)
      if (!window) return
      // Don't wait for the answer, which may get lost when the window closes.
      ignoreFailure(window.close())
      // Wait until the window has closed, because the main window shows the thread only after that.
      await gone(window)
    },
  }
}
