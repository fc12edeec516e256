import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import type { ExpiringCache } from './ciCaches.ts'

type Options<Value> = {
  /** Names what is read. Without one there is nothing to read. */
  subject: string | undefined
  /** Another one reads the same again. */
  version: string
  load: () => Promise<Value>
  cache?: ExpiringCache<Value> | undefined
}

type Settled<Value> = { subject: string; version: string; value: Value | undefined; error?: string }

/**
 * Something that is read again and again. Until a new answer comes, and when none comes, the last one stays: a poll
 * must not empty the screen. Late answers about another subject are dropped.
 */
export function useKeptResource<Value>({ subject, version, load, cache }: Options<Value>) {
  const [settled, setSettled] = useState<Settled<Value>>()
  const read = useEffectEvent(load)
  const remembered = useMemo(
    () => (subject === undefined ? undefined : cache?.read(subject)),
    [subject, cache],
  )

  useEffect(() => {
    if (subject === undefined) return undefined
    let isWanted = true
    read().then(
      (value) => {
        cache?.write(subject, value)
        if (isWanted) setSettled({ subject, version, value })
      },
      (error: unknown) => {
        if (!isWanted) return
        setSettled((before) => ({
          subject,
          version,
          value: before?.subject === subject ? before.value : cache?.read(subject),
          error: translateErrorMessage(error),
        }))
      },
    )
    return () => void (isWanted = false)
  }, [subject, version, cache])

  const own = settled?.subject === subject ? settled : undefined
  return {
    value: own ? own.value : remembered,
    error: own?.error,
    isLoading: subject !== undefined && own?.version !== version,
    /** Puts in what an action has changed. By then a poll may have read it again, or the page may show another. */
    change(next: (value: Value) => Value): void {
      if (subject === undefined) return
      const cached = cache?.read(subject)
      if (cached !== undefined) cache?.write(subject, next(cached))
      setSettled((before) =>
        before?.subject === subject && before.value !== undefined
          ? { ...before, value: next(before.value) }
          : before,
      )
    },
  }
}
