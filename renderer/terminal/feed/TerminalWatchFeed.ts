import type { HostSocketClientMessage, HostSocketFrame } from '../../contracts/wire/frames.ts'
import {
  type TerminalSize,
  type TerminalSnapshot,
  type TerminalWatchError,
  UNSUPPORTED_WATCH_VERSION,
} from '../../contracts/wire/terminalWatch.ts'
import { BaselineTerminalWatch } from './BaselineTerminalWatch.ts'
import { CursorSyncedTerminalWatch } from './CursorSyncedTerminalWatch.ts'

export type TerminalFeedCallbacks = {
  /** The terminal's size for the output that follows. Only some hosts report it. */
  onSize?: (size: TerminalSize) => void
  onOutput?: (data: string) => void
  /** Called with all output that the host still has. It replaces the previous output. */
  onSnapshot?: (snapshot: TerminalSnapshot) => void
  /** Called when a new process uses the terminal's id. */
  onReset?: () => void
  onExited?: (exitCode: number | null) => void
  onWatchError?: (error: TerminalWatchError) => void
  onDisconnected?: () => void
  /**
   * Called when output may have been lost on its way through the desktop app, so the scrollback must be read
   * again. Output that arrives over a socket is repaired with `onSnapshot` instead.
   */
  onResync?: () => void
}

export type TerminalSender = (message: HostSocketClientMessage) => boolean

type Watched = { watchers: Set<TerminalFeedCallbacks>; resets: number; watch?: CursorSyncedTerminalWatch }

/** The watched terminals of one host. Several watchers of a terminal share one subscription. */
export class TerminalWatchFeed {
  readonly #terminals = new Map<string, Watched>()
  readonly #refusingVersion2 = new Set<string>()
  #sender: TerminalSender | null = null
  /**
   * The version of the host's protocol. Undefined for hosts that don't number their output, so that gaps in
   * it can't be detected.
   */
  #version: 1 | 2 | undefined

  setSender(sender: TerminalSender | null, { cursorSyncVersion }: { cursorSyncVersion?: 1 | 2 } = {}): void {
    if (sender === this.#sender && (!sender || cursorSyncVersion === this.#version)) return
    this.#sender = sender
    if (sender) this.#version = cursorSyncVersion
    this.#refusingVersion2.clear()
    for (const [id, watched] of new Map(this.#terminals)) {
      if (sender) this.#ask(id, watched)
      else this.#disconnect(id, watched)
    }
  }

  watch(id: string, callbacks: TerminalFeedCallbacks): () => void {
    const watched = this.#terminals.get(id) ?? { watchers: new Set(), resets: 0 }
    this.#terminals.set(id, watched)
    watched.watchers.add(callbacks)
    const { currentSnapshot, currentError } = watched.watch ?? {}
    if (watched.watchers.size === 1) this.#ask(id, watched)
    if (currentSnapshot) callbacks.onSnapshot?.(currentSnapshot)
    if (currentError) callbacks.onWatchError?.(currentError)
    return () => {
      if (this.#terminals.get(id) !== watched) return
      watched.watchers.delete(callbacks)
      if (watched.watchers.size === 0) this.#forget(id, watched)
    }
  }

  /** Handles a message from the host. Returns false if it isn't about terminals. */
  handleServerMessage(message: HostSocketFrame): boolean {
    if (message.type === 'terminal-output') {
      const { id, data, cursorSync } = message
      const watch = this.#terminals.get(id)?.watch
      if (!this.#version) this.#deliver(id, (watcher) => watcher.onOutput?.(data))
      else if (cursorSync) watch?.handleFrame(cursorSync, data)
      else watch?.handleUntaggedFrame()
    } else if (message.type === 'terminal-watch-result') {
      const { watchId, result } = message.cursorSync
      const watched = this.#terminals.get(message.id)
      const isRefusal = result.status === 'error' && result.reason === UNSUPPORTED_WATCH_VERSION
      if (isRefusal && watched?.watch instanceof BaselineTerminalWatch) {
        this.#refusingVersion2.add(message.id)
        this.#ask(message.id, watched)
      } else watched?.watch?.handleResult(watchId, result)
    } else if (message.type === 'terminal-watch-baseline-chunk') {
      const watch = this.#terminals.get(message.id)?.watch
      if (watch instanceof BaselineTerminalWatch) watch.handleChunk(message.cursorSync)
    } else return false
    return true
  }

  emitReset(id: string): void {
    const watched = this.#terminals.get(id)
    if (!watched) return
    watched.resets += 1
    watched.watch?.invalidate()
    this.#deliver(id, (watcher) => watcher.onReset?.())
    if (this.#version && this.#terminals.get(id) === watched) this.#ask(id, watched)
  }

  emitExited(id: string, exitCode: number | null): void {
    this.#terminals.get(id)?.watch?.markExited()
    this.#deliver(id, (watcher) => watcher.onExited?.(exitCode))
  }

  reset(): void {
    for (const [id, watched] of new Map(this.#terminals)) {
      this.#disconnect(id, watched)
      if (this.#terminals.get(id) === watched) this.#forget(id, watched)
    }
    this.#refusingVersion2.clear()
  }

  #ask(id: string, watched: Watched): void {
    if (!this.#sender) return
    const isChunked = this.#version === 2 && !this.#refusingVersion2.has(id)
    if (!this.#version || watched.watch instanceof BaselineTerminalWatch !== isChunked) {
      watched.watch?.invalidate()
      watched.watch = undefined
    }
    if (!this.#version) return void this.#sender({ type: 'terminal-watch', id })
    watched.watch ??= new (isChunked ? BaselineTerminalWatch : CursorSyncedTerminalWatch)(id, {
      send: (message) => void this.#sender?.(message),
      onSize: (size) => this.#deliver(id, (watcher) => watcher.onSize?.(size)),
      onOutput: (data) => this.#deliver(id, (watcher) => watcher.onOutput?.(data)),
      onSnapshot: (snapshot) => this.#deliver(id, (watcher) => watcher.onSnapshot?.(snapshot)),
      onWatchError: (error) => this.#deliver(id, (watcher) => watcher.onWatchError?.(error)),
    })
    watched.watch.rearm()
  }

  #disconnect(id: string, watched: Watched): void {
    watched.watch?.suspend()
    this.#deliver(id, (watcher) => watcher.onDisconnected?.())
  }

  #forget(id: string, watched: Watched): void {
    watched.watch?.invalidate()
    this.#terminals.delete(id)
    this.#sender?.({ type: 'terminal-unwatch', id })
  }

  /** Calls the watchers. A watcher may leave, join or cause a reset during the call. */
  #deliver(id: string, tell: (watcher: TerminalFeedCallbacks) => void): void {
    const watched = this.#terminals.get(id)
    if (!watched) return
    const { resets } = watched
    for (const watcher of Array.from(watched.watchers)) {
      if (this.#terminals.get(id) !== watched || watched.resets !== resets) return
      if (watched.watchers.has(watcher)) tell(watcher)
    }
  }
}
