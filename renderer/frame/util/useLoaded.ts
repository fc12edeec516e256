import { useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { isHostConnectionError } from '../../runtime/client/errors.ts'
import type { SharedAnswers } from './sharedAnswers.ts'
import { useRetryOnceReached } from './useRetryOnceReached.ts'

/** Names what is read, in plain data: whatever the answer depends on, the host included. Without it, nothing is read. */
type Subject = string | readonly unknown[] | false | undefined

type Options<Value> = {
  /** Another one reads the same again. */
  version?: unknown
  /** Reads only what stays this long. For what is being typed. */
  delayMs?: number | undefined
  /** Reads again this long after each answer or failure, in a page that can be seen. */
  pollMs?: number | ((value: Value | undefined, error: unknown) => number | undefined) | undefined
  /** Until something is known of a new subject, what came of the one before stays: its answer, or why there is none. */
  keepsFormer?: boolean
  shared?: SharedAnswers<Value> | undefined
  /** For a message that passes. What stays on the screen is drawn from `error`. */
  onFailure?: (error: unknown) => void
}

export type Loaded<Value> = {
  /** The last answer. It stays while the next is on its way, and when that fails. */
  value: Value | undefined
  /** Why the last read failed, until another one has an answer. */
  error: unknown
  isLoading: boolean
  /** With all views that share the answer. Resolves once the new one is there, or known not to come. */
  reload: () => Promise<void>
  /** Puts in what an action has changed, or its whole answer. Of another subject by then, it changes nothing. */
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
/** No two views have the same, or one would be given what the other has read before. */
const nextReload = () => (reloads += 1)

/**
 * What a screen shows of its host. `load` may be made anew with each render: only the subject and the version say when
 * to read. Late answers are dropped, and `signal` tells a `load` of several steps.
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
  // Whoever comes back to it sees what was known, while it is read anew.
  if (key === undefined && settled?.attempt !== undefined)
    setSettled(keepsFormer ? undefined : { ...settled, attempt: undefined })
  const isLoading = key !== undefined && (settled?.key !== key || settled.attempt !== attempt)
  /** Of the subject in sight. Reads are counted: whoever began later knows better. */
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
  /** What is being read may have been looked up before a change, and is dropped. */
  function readAgain(): void {
    scope.current?.ending.abort()
    if (shared) shared.invalidate()
    else setReload(nextReload())
  }

  const start = useEffectEvent((own: Scope) => {
    if (key === undefined) return
    const { signal } = own.ending
    const turn = (own.begun += 1)
    // One view that closes must not take the answer from the others.
    const answer = shared
      ? shared.read(key, attempt, async () => load(new AbortController().signal))
      : (async () => load(signal))()
    answer.then(
      (value) => {
        // One that was overtaken still counts until a newer one has come: an agent at work may outrun every read.
        if (signal.aborted || turn < own.settled) return
        own.settled = turn
        setSettled((last) => {
          // What a poll finds unchanged needs no drawing, nor does a screen that was only put aside and read again.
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
    // Nobody looks at a hidden page, which may be open for days.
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
      // Once this screen is closed, only the others that share the answer read again.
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
