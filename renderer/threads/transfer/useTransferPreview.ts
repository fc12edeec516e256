/*
 * Loads the preview of a move for a dialog and exposes its result, its error as translated text,
 * and a way to try again.
 */
import { useState } from 'react'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { previewThreadTransfer, type TransferPreview } from './previewThreadTransfer.ts'
import type { TransferDestination } from './transferTargets.ts'

export type PreviewState = ReturnType<typeof useTransferPreview>

/**
 * Checks whether the thread can be moved to this destination. Checks again when another destination is
 * selected.
 */
export function useTransferPreview(thread: Thread, destination: TransferDestination | undefined) {
  // Part of the load key below, so raising it loads the preview again for the same thread and
  // destination.
  const [attempt, setAttempt] = useState(0)
  const { value, error } = useLoaded<TransferPreview>(
    destination && [thread.id, destination.member.id, attempt],
    () => previewThreadTransfer(thread, destination!.target, destination!.hostProjectId),
  )
  return {
    found: value,
    error: error === undefined ? undefined : translateErrorMessage(error),
    attempt,
    // Counts from the `attempt` of this render, so two calls from one render add up to one retry.
    retry: () => setAttempt(attempt + 1),
  }
}
