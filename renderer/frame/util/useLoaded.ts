import { useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { isHostConnectionError } from '../../runtime/client/errors.ts'
import type { SharedAnswers } from './sharedAnswers.ts'
import { useRetryOnceReached } from './useRetryOnceReached.ts'

/**
 * Identifies what is read, as plain data. It must contain all that the answer depends on, including the host.
 * Without a subject, nothing is read.
 */
type Subject = string | readonly unknown[] | false | undefined

type Options<Value> = {
  /** When this value changes, the same data is loaded again. */
  version?: unknown
  /** Waits this long before reading, for data that depends on what the user is typing. */
  delayMs?: number | undefined
  /** Reads again this long after each answer or failure, while the page is visible. */
  pollMs?: number | ((value: Value | undefined, error: unknown) => number | undefined) | undefined
  /**
   * When other data is requested, keeps the last answer until that has loaded, and the last error until it
   * has loaded or failed.
   */
  keepsFormer?: boolean
  shared?: SharedAnswers<Value> | undefined
  /**
   * Called when a read fails, for example to show a toast. Messages that stay on the screen use `error`
   * instead.
   */
  onFailure?: (error: unknown) => void
}

export type Loaded<Value> = {
  /** The last answer. It stays while the next one loads, and if that fails. */
  value: Value | undefined
  /** Why the last read failed. Cleared by the next answer. */
  error: unknown
  isLoading: boolean
  /** Reads again, in all views that use the same `shared`. Resolves once that has succeeded or failed. */
  reload: () => Promise<void>
  /**
   * Updates or replaces the value after an action. If the view shows other data by then, only the answer in
   * `shared` changes.
   */
  change: (next: Value | ((value: Value) => Value)) => void
}

type Scope = { key: string; ending: AbortController; begun: number; settled: number }
type Settled<Value> = {
  key: string
  attempt?: string | undefined
  value?: Value | undefined
  error?: unknown
}

const neverChanges = () => () => undefined

let reloads = 0
/**
 * Numbers the reloads of all views together. If each view counted separately, two of them could have the same
 * number, and one would get an outdated answer that the other has cached.
 */
const nextReload = () => (reloads += 1)

/**
 * Loads what a screen shows from its host. `load` may be a new function in each render: only the subject and
 * the version decide when to read. Late answers are dropped, and a `load` with several steps can check
 * `signal`.
 */
export function useLoaded<Value>(
  subject: Subject,
  load: (signal: AbortSignal) => Promise<Value>,
  { version, delayMs, pollMs, keepsFormer = false, shared, onFailure }: Options<Value> = {},
): Loaded<Value> {
  const key = typeof subject === 'object' ? JSON.stringify(subject) : subject || undefined
  const [reload, setReload] = useState(0)
  const revisionNow = () => shared?.revision()
  const revision = useSyncExternalStore(shared?.subscribe ?? neverChanges, revisionNow, revisionNow)
  const attempt = JSON.stringify([version, reload, revision])
  const [settled, setSettled] = useState<Settled<Value>>()
  // While `subject` is empty, keep the answer but mark it as stale, so that it shows again when the same
  // subject returns. With `keepsFormer`, drop it, because it would also show for any other subject.
  if (key === undefined && settled?.attempt !== undefined)
    setSettled(keepsFormer ? undefined : { ...settled, attempt: undefined })
  const isLoading = key !== undefined && (settled?.key !== key || settled.attempt !== attempt)
  /**
   * The requests for the current subject. They are numbered, so that a late answer can't replace a newer one.
   */
  const scope = useRef<Scope>(undefined)
  const waiting = useRef<(() => void)[]>([])

  function valueOf(last: Settled<Value> | undefined): Value | undefined {
    if (key === undefined) return undefined
    if (last?.key === key) return last.value
    return shared?.last(key) ?? (keepsFormer ? last?.value : undefined)
  }
  function endWaiting(): void {
    for (const resolve of waiting.current.splice(0)) resolve()
  }
  /** Loads the data again. Drops the requests in progress, because they may have started before a change. */
  function readAgain(): void {
    scope.current?.ending.abort()
    if (shared) shared.invalidate()
    else setReload(nextReload())
  }

  const start = useEffectEvent((own: Scope) => {
    if (key === undefined) return
    const { signal } = own.ending
    const turn = (own.begun += 1)
    // A shared read isn't aborted when one view closes, because others wait for it.
    const answer = shared
      ? shared.read(key, attempt, async () => load(new AbortController().signal))
      : (async () => load(signal))()
    answer.then(
      (value) => {
        // Use this answer even if a newer request is running, unless that one was answered first. While an
        // agent is working, there may always be a newer request, so waiting for the last one could take
        // forever.
        if (signal.aborted || turn < own.settled) return
        own.settled = turn
        setSettled((last) => {
          // Keeps the state if nothing has changed, which saves a render after a poll, or when a hidden
          // screen is shown again.
          const isAgain = last?.key === key && last.attempt === attempt && last.error === undefined
          const isSame =
            (isAgain || (pollMs !== undefined && last?.key === key)) && isSameData(last.value, value)
          return isAgain && isSame ? last : { key, attempt, value: isSame ? last?.value : value }
        })
        if (turn === own.begun) endWaiting()
      },
      (error: unknown) => {
        if (signal.aborted || turn !== own.begun) return
        own.settled = turn
        setSettled((last) => ({ key, attempt, value: valueOf(last), error }))
        onFailure?.(error)
        endWaiting()
      },
    )
  })
  useEffect(() => {
    if (key === undefined) return endWaiting()
    const ending = new AbortController()
    scope.current = { key, ending, begun: 0, settled: 0 }
    return () => {
      ending.abort()
      scope.current = undefined
    }
  }, [key, reload, revision])
  useEffect(() => {
    const own = scope.current
    if (!own) return undefined
    if (!delayMs) return start(own)
    const timer = setTimeout(() => start(own), delayMs)
    return () => clearTimeout(timer)
  }, [key, attempt, delayMs])
  useEffect(() => endWaiting, [])

  const value = valueOf(settled)
  const error =
    settled?.key === key || (keepsFormer && key !== undefined && shared?.last(key) === undefined)
      ? settled?.error
      : undefined
  useRetryOnceReached(isHostConnectionError(error), readAgain)
  const pauseMs = typeof pollMs === 'function' ? pollMs(value, error) : pollMs
  useEffect(() => {
    if (key === undefined || isLoading || pauseMs === undefined) return undefined
    // Doesn't poll while the page is hidden, which may last for days.
    const readInSight = () =>
      document.hidden
        ? document.addEventListener('visibilitychange', readInSight, { once: true })
        : setReload(nextReload())
    const timer = setTimeout(readInSight, pauseMs)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('visibilitychange', readInSight)
    }
  }, [key, isLoading, pauseMs, attempt])

  return {
    value,
    error,
    isLoading,
    reload() {
      readAgain()
      // A closed screen doesn't load its data again, so the promise would never resolve. Resolve it at once.
      return scope.current ? new Promise((resolve) => waiting.current.push(resolve)) : Promise.resolve()
    },
    change(next) {
      if (key === undefined) return
      const apply = (value: Value) =>
        typeof next === 'function' ? (next as (value: Value) => Value)(value) : next
      shared?.change(key, apply)
      const own = scope.current
      if (own?.key !== key) return
      setSettled((last) => {
        if (typeof next !== 'function') return { ...last, key, value: next, error: undefined }
        return last?.key === key && last.value !== undefined ? { ...last, value: apply(last.value) } : last
      })
      if (own.settled < own.begun) readAgain()
    },
  }
}
