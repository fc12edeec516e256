import { useEffect, useEffectEvent, useState } from 'react'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { previewThreadTransfer, type TransferPreview } from './previewThreadTransfer.ts'
import type { TransferDestination } from './transferTargets.ts'

type Result = { key: string; found?: TransferPreview; error?: string }

export type PreviewState = Omit<Result, 'key'> & { attempt: number; retry: () => void }

/** Asks both hosts anew for each destination. Without one that is online there is nothing to ask. */
export function useTransferPreview(
  thread: Thread,
  destination: TransferDestination | undefined,
): PreviewState {
  const [attempt, setAttempt] = useState(0)
  const [result, setResult] = useState<Result>()
  const key = destination && `${thread.id} ${destination.member.id} ${attempt}`
  const ask = useEffectEvent(async () => {
    if (!destination) throw new Error('Asked without a destination.')
    return previewThreadTransfer(thread, destination.target, destination.hostProjectId)
  })
  useEffect(() => {
    if (key === undefined) return undefined
    let isCurrent = true
    const finish = (outcome: Omit<Result, 'key'>) => {
      if (isCurrent) setResult({ key, ...outcome })
    }
    ask().then(
      (found) => finish({ found }),
      (error: unknown) => finish({ error: translateErrorMessage(error) }),
    )
    return () => {
      isCurrent = false
    }
  }, [key])
  const { found, error } = result?.key === key ? (result ?? {}) : {}
  return { found, error, attempt, retry: () => setAttempt(attempt + 1) }
}
