import { webStorage } from '../persistence/webStorage.ts'
import { type GitCacheState, writeGitCache } from './gitCache.ts'

/*
 * A write waits for a pause in the changes, then for an idle moment. The delay is limited, in case the
 * changes never pause.
 */

const PAUSE_MS = 1500
const LONGEST_WAIT_MS = 8000
const LONGEST_IDLE_WAIT_MS = 2000

let pendingState: GitCacheState | undefined
let burstStartedAt: number | undefined
let timer: ReturnType<typeof setTimeout> | undefined
let idleCallback: number | undefined

export function scheduleGitCacheWrite(state: GitCacheState): void {
  if (!webStorage()) return
  pendingState = state
  burstStartedAt ??= Date.now()
  const delay = Math.max(0, Math.min(PAUSE_MS, burstStartedAt + LONGEST_WAIT_MS - Date.now()))
  if (timer !== undefined && delay === 0) return
  clearTimeout(timer)
  timer = setTimeout(endBurst, delay)
}

function endBurst(): void {
  timer = undefined
  burstStartedAt = undefined
  if (typeof requestIdleCallback === 'undefined') return writePending()
  // A callback that is already waiting will write the latest state.
  idleCallback ??= requestIdleCallback(writePending, { timeout: LONGEST_IDLE_WAIT_MS })
}

function writePending(): void {
  idleCallback = undefined
  const state = pendingState
  pendingState = undefined
  if (state) writeGitCache(state)
}

function writeBeforeLeaving(): void {
  if (!pendingState) return
  clearTimeout(timer)
  if (idleCallback !== undefined) cancelIdleCallback(idleCallback)
  timer = undefined
  burstStartedAt = undefined
  writePending()
}

if (typeof window !== 'undefined') window.addEventListener('pagehide', writeBeforeLeaving)
