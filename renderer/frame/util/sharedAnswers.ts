export type SharedAnswers<Value> = ReturnType<typeof createSharedAnswers<Value>>

type Options = {
  /** How long an answer can be reused. A view shows it immediately, and reads again in the background. */
  lifetimeMs?: number
  /** How long an answer counts as fresh. Until then, views that reuse it don't read again. */
  freshMs?: number
  most?: number
}

/**
 * A cache for `useLoaded`. Views that show the same data share one request, and views that open later show
 * its answer immediately.
 */
export function createSharedAnswers<Value>({ lifetimeMs = Infinity, freshMs = 0, most = 100 }: Options = {}) {
  const kept = new Map<string, { value: Value; attempt: string; keptAt: number }>()
  const underWay = new Map<string, { attempt: string; answer: Promise<Value> }>()
  const listeners = new Set<() => void>()
  let revision = 0

  function keep(key: string, attempt: string, value: Value): void {
    kept.delete(key)
    kept.set(key, { value, attempt, keptAt: Date.now() })
    if (kept.size > most) kept.delete(kept.keys().next().value!)
  }

  return {
    last(key: string): Value | undefined {
      const entry = kept.get(key)
      return entry && Date.now() - entry.keptAt <= lifetimeMs ? entry.value : undefined
    },
    read(key: string, attempt: string, load: () => Promise<Value>): Promise<Value> {
      const running = underWay.get(key)
      if (running?.attempt === attempt) return running.answer
      const last = kept.get(key)
      if (last?.attempt === attempt && Date.now() - last.keptAt < freshMs) return Promise.resolve(last.value)
      const answer = load()
      const isNewest = () => underWay.get(key)?.answer === answer
      underWay.set(key, { attempt, answer })
      answer.then(
        (value) => {
          if (!isNewest()) return
          underWay.delete(key)
          keep(key, attempt, value)
        },
        () => isNewest() && underWay.delete(key),
      )
      return answer
    },
    change(key: string, next: (value: Value) => Value): void {
      const entry = kept.get(key)
      if (entry) kept.set(key, { ...entry, value: next(entry.value) })
    },
    /** Makes every view that uses this cache load its data again. */
    invalidate(): void {
      revision += 1
      for (const listener of listeners) listener()
    },
    revision: () => revision,
    subscribe(listener: () => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
