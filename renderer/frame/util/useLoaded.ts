import { useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react'
import type { SharedAnswers } from './sharedAnswers.ts'

/** Names what is read, in plain data: whatever the answer depends on, the host included. Without it, nothing is read. */
type Subject = string | readonly unknown[] | false | undefined

type Options<Value> = {
  /** Another one reads the same again. */
  version?: unknown
  /** Reads only what stays this long. For what is being typed. */
  delayMs?: number | undefined
  /** Reads again this long after each answer. */
  pollMs?: number | undefined
  /** Until something is known of a new subject, the answer about the one before stays. */
  keepsFormer?: boolean
  shared?: SharedAnswers<Value> | undefined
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

type Settled<Value> = { key: string; attempt?: string; value?: Value | undefined; error?: unknown }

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
  { version, delayMs, pollMs, keepsFormer = false, shared }: Options<Value> = {},
): Loaded<Value> {
  const key = typeof subject === 'object' ? JSON.stringify(subject) : subject || undefined
  const [reload, setReload] = useState(0)
  const revision = useSyncExternalStore(shared?.subscribe ?? neverChanges, () => shared?.revision())
  const attempt = JSON.stringify([version, reload, revision])
  const [settled, setSettled] = useState<Settled<Value>>()
  const isLoading = key !== undefined && (settled?.key !== key || settled.attempt !== attempt)
  /** For what comes later, when the screen may show another subject, or be closed. */
  const shown = useRef<{ key?: string; reading?: AbortController }>({})
  const waiting = useRef<(() => void)[]>([])

  function valueOf(last: Settled<Value> | undefined): Value | undefined {
    if (key === undefined) return undefined
    if (last?.key === key) return last.value
    return shared?.last(key) ?? (keepsFormer ? last?.value : undefined)
  }
  function endWaiting(): void {
    for (const resolve of waiting.current.splice(0)) resolve()
  }

  function readAgain(): void {
    shown.current.reading?.abort()
    if (shared) shared.invalidate()
    else setReload(nextReload())
  }

  const start = useEffectEvent((signal: AbortSignal) => {
    if (key === undefined) return
    const settle = (outcome: (last: Settled<Value> | undefined) => Partial<Settled<Value>>) => {
      if (signal.aborted) return
      shown.current = { key }
      setSettled((last) => ({ key, attempt, ...outcome(last) }))
      endWaiting()
    }
    // One view that closes must not take the answer from the others.
    const answer = shared
      ? shared.read(key, attempt, async () => load(new AbortController().signal))
      : (async () => load(signal))()
    answer.then(
      (value) => settle(() => ({ value })),
      (error: unknown) => settle((last) => ({ value: valueOf(last), error })),
    )
  })
  useEffect(() => {
    if (key === undefined) return endWaiting()
    const reading = new AbortController()
    shown.current = { key, reading }
    const timer = delayMs ? setTimeout(() => start(reading.signal), delayMs) : undefined
    if (!delayMs) start(reading.signal)
    return () => {
      clearTimeout(timer)
      reading.abort()
      shown.current = {}
    }
  }, [key, attempt, delayMs])
  useEffect(() => endWaiting, [])

  useEffect(() => {
    if (key === undefined || isLoading || pollMs === undefined) return undefined
    const timer = setTimeout(() => setReload(nextReload()), pollMs)
    return () => clearTimeout(timer)
  }, [key, isLoading, pollMs, attempt])

  return {
    value: valueOf(settled),
    error: settled?.key === key ? settled?.error : undefined,
    isLoading,
    reload() {
      if (shown.current.key === undefined) return Promise.resolve()
      readAgain()
      return new Promise((resolve) => waiting.current.push(resolve))
    },
    change(next) {
      if (key === undefined) return
      const apply = (value: Value) =>
        typeof next === 'function' ? (next as (value: Value) => Value)(value) : next
      shared?.change(key, apply)
      if (shown.current.key !== key) return
      setSettled((last) => {
        if (typeof next !== 'function') return { ...last, key, value: next, error: undefined }
        return last?.key === key && last.value !== undefined ? { ...last, value: apply(last.value) } : last
      })
      // What is being read may have been looked up before the change.
      if (shown.current.reading) readAgain()
    },
  }
}
