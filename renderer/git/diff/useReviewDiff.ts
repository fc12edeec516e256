import { useEffect, useEffectEvent, useState } from 'react'
import { buildReviewDiff, type DiffSource, type ReviewDiff } from './buildReviewDiff.ts'

type Options = {
  filePath: string
  /** The diff is read again when this changes. */
  signature: string
  isWanted: boolean
  load: () => Promise<DiffSource>
}

type Settled = { signature?: string; text?: string; shown?: ReviewDiff; error?: unknown }

export type ReviewDiffState = {
  /** Stays while a newer one is on its way. */
  shown: ReviewDiff | undefined
  isLoading: boolean
  error: unknown
  retry: () => void
}

/** Keeps one file's diff current while it is wanted. It is built anew only when its text has changed. */
export function useReviewDiff({ filePath, signature, isWanted, load }: Options): ReviewDiffState {
  const [settled, setSettled] = useState<Settled>({})
  const isDue = isWanted && settled.signature !== signature

  const read = useEffectEvent(async (signal: AbortSignal): Promise<Settled> => {
    try {
      const source = await load()
      const isSame = source.diff === settled.text
      return {
        text: source.diff,
        shown: isSame ? settled.shown : await buildReviewDiff(filePath, source, signal),
      }
    } catch (error) {
      return { ...settled, error }
    }
  })

  useEffect(() => {
    if (!isDue) return undefined
    const overtaken = new AbortController()
    void read(overtaken.signal).then((next) => overtaken.signal.aborted || setSettled({ ...next, signature }))
    return () => overtaken.abort()
  }, [isDue, signature])

  return {
    shown: settled.shown,
    isLoading: isDue,
    error: isDue ? undefined : settled.error,
    retry: () => setSettled({ ...settled, signature: undefined }),
  }
}
