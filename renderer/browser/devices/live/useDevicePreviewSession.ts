/*
 * Ties a held preview to a React effect and stores its outcome for the component to show. Leaving
 * the effect ends the preview and clears the outcome; a retry raises the attempt number, which
 * runs the effect again.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { DeviceSession } from '../../../contracts/records/hosts/device.ts'
import { type Message, t } from '../../../frame/text/t.ts'
import { type DevicePreviewState, holdDevicePreview } from './holdDevicePreview.ts'

type Outcome = { attempt: number; sessionId: string; state?: DevicePreviewState; failure?: Message }

export type DevicePreviewSession = {
  state: DevicePreviewState | null
  error: string | null
  /** Opens the preview again after a failure, which doesn't happen automatically. */
  retry: () => void
}

/** Keeps the live preview of a session open while `isWanted` is true. */
export function useDevicePreviewSession(
  threadId: string,
  session: DeviceSession | undefined,
  isWanted: boolean,
  onLost: (error: Error, sessionId: string) => void,
): DevicePreviewSession {
  const [attempt, setAttempt] = useState(0)
  const [outcome, setOutcome] = useState<Outcome>()
  // The cleanup stores the promise of the end here, and the next run passes it on as `after`.
  const lastEnd = useRef(Promise.resolve())
  // An effect event, so a new `onLost` function doesn't reopen the preview.
  const lose = useEffectEvent(onLost)

  useEffect(() => {
    if (!session || !isWanted) return
    const run = { attempt, sessionId: session.id }
    const end = holdDevicePreview({
      threadId,
      session,
      after: lastEnd.current,
      onOpen: (state) => setOutcome({ ...run, state }),
      onFailure: (failure) => setOutcome({ ...run, failure }),
      onLost: (error) => lose(error, session.id),
    })
    return () => {
      lastEnd.current = end()
      setOutcome(undefined)
    }
  }, [threadId, session, isWanted, attempt])

  // Right after a retry the old outcome still exists for one render, but its attempt number no
  // longer matches, so the old error is hidden.
  const isCurrent = isWanted && outcome?.attempt === attempt && outcome.sessionId === session?.id
  return {
    state: (isCurrent && outcome.state) || null,
    error: isCurrent && outcome.failure ? t(outcome.failure) : null,
    retry: () => setAttempt((last) => last + 1),
  }
}
