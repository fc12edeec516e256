import { callHost } from '../../runtime/bridge.ts'
import type { TerminalFeedCallbacks } from '../feed/TerminalWatchFeed.ts'
import { watchRoutedTerminal } from '../feed/watchRoutedTerminal.ts'
import { ShellPromptReadyDetector } from './ShellPromptReadyDetector.ts'

type PromptReadyWrite = Pick<TerminalFeedCallbacks, 'onOutput' | 'onSnapshot' | 'onReset' | 'onExited'> & {
  shellId: string
  /** The exact text to type. */
  data: string
  remoteServerId?: string | undefined
  onWriteError?: (error: unknown) => void
  /** Called if the shell ended while the connection was lost, and the host no longer has its exit code. */
  onLost?: () => void
}

const pendingWrites = new Map<string, () => void>()

/**
 * Types into a shell when its prompt is ready, and again if the shell is restarted. Passes on all output that
 * follows. Returns a function that cancels this.
 */
export function writeWhenPromptReady({ shellId, data, remoteServerId, ...on }: PromptReadyWrite): () => void {
  cancelPendingShellWrite(shellId)
  const detector = new ShellPromptReadyDetector()
  let phase: 'waiting' | 'written' | 'ended' = 'waiting'
  let timer: ReturnType<typeof setTimeout> | undefined
  let stopWatching: (() => void) | undefined
  const hasEnded = () => phase === 'ended'

  function end() {
    phase = 'ended'
    clearTimeout(timer)
    stopWatching?.()
    stopWatching = undefined
    if (pendingWrites.get(shellId) === end) pendingWrites.delete(shellId)
  }
  function write() {
    phase = 'written'
    callHost('writeTerminal', { threadId: shellId, data }).catch((error: unknown) => {
      if (hasEnded()) return
      end()
      on.onWriteError?.(error)
    })
  }
  function awaitPrompt(chunk: string) {
    clearTimeout(timer)
    if (detector.push(chunk) === 'ready') write()
    else timer = setTimeout(write, detector.delayMs)
  }

  pendingWrites.set(shellId, end)
  const callbacks: TerminalFeedCallbacks = {
    onOutput: (chunk) => (phase === 'waiting' ? awaitPrompt(chunk) : on.onOutput?.(chunk)),
    onSnapshot(snapshot) {
      on.onSnapshot?.(snapshot)
      // The prompt may have been printed before this window received any output, so look for it in the
      // snapshot.
      if (phase !== 'waiting' || snapshot.processState !== 'running' || snapshot.data === '') return
      detector.reset()
      awaitPrompt(snapshot.data)
    },
    onReset() {
      phase = 'waiting'
      clearTimeout(timer)
      detector.reset()
      on.onReset?.()
    },
    onExited(exitCode) {
      end()
      on.onExited?.(exitCode)
    },
    onWatchError({ code }) {
      // If nothing was typed yet, ignore that the host can't find the shell, because it may still be
      // starting.
      if (phase !== 'written' || code !== 'not-found') return
      end()
      on.onLost?.()
    },
  }
  stopWatching = watchRoutedTerminal(shellId, callbacks, remoteServerId)
  if (hasEnded()) end()
  return end
}

export function cancelPendingShellWrite(shellId: string): void {
  pendingWrites.get(shellId)?.()
}
