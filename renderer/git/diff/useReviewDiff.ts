import { startTransition, useEffect, useEffectEvent, useState } from 'react'
import { buildReviewDiff, type DiffSource, type ReviewDiff } from './buildReviewDiff.ts'

const SLICED_DRAWING_MS = 250

type Options = {
  filePath: string
  /** The diff is read again when this changes. */
  signature: string
  isWanted: boolean
  load: () => Promise<DiffSource>
}

type Settled = { signature?: string; text?: string; shown?: ReviewDiff; error?: unknown }

export type ReviewDiffState = {
  /** The previous diff, until a newer one is ready. */
  shown: ReviewDiff | undefined
  isLoading: boolean
  error: unknown
  retry: () => void
}

/** Keeps one file's diff current while it is wanted. Rebuilds the diff only if its text has changed. */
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
    let patience: ReturnType<typeof setTimeout> | undefined
    void read(overtaken.signal).then((next) => {
      if (overtaken.signal.aborted) return
      const show = () => setSettled({ ...next, signature })
      // A transition renders the lines in slices, so that the window doesn't freeze, but it restarts with
      // every change. If an agent's edits delay the new diff for too long, show it without a transition.
      startTransition(show)
      patience = setTimeout(show, SLICED_DRAWING_MS)
    })
    return () => {
      overtaken.abort()
      clearTimeout(patience)
    }
  }, [isDue, signature])

  return {
    shown: settled.shown,
    isLoading: isDue,
    error: isDue ? undefined : settled.error,
    retry: () => setSettled({ ...settled, signature: undefined }),
  }
}
