import { useEffect, useState } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { createChatMediaSource } from './chatMediaSource.ts'
import { keepMediaSourceAlive, type MediaSourceState } from './keepMediaSourceAlive.ts'
import { closeLightboxShowing } from './lightbox/lightboxStore.ts'

const WAITING = { failed: false }
const FAILED = { failed: true }

/**
 * Returns an address for a host's file while the caller shows it. A new `revision` or `retryNonce` requests
 * it again.
 */
export function useHostMediaSource(
  location: ProjectLocation | null | undefined,
  path: string,
  revision: number | string = 0,
  retryNonce = 0,
): MediaSourceState {
  // Compare the request as a string, because an equal location in a new object must not stop a video.
  const request = location && path ? JSON.stringify({ location, path, revision, retryNonce }) : undefined
  const [answer, setAnswer] = useState<{ request: string; state: MediaSourceState }>()
  useEffect(() => {
    if (!request) return
    const asked = JSON.parse(request) as { location: ProjectLocation; path: string }
    const stop = keepMediaSourceAlive((signal) => createChatMediaSource(asked.location, asked.path, signal), {
      onChange: (state) => setAnswer({ request, state }),
      onEnd: closeLightboxShowing,
    })
    return () => {
      stop()
      setAnswer(undefined)
    }
  }, [request])
  if (!request) return FAILED
  return answer?.request === request ? answer.state : WAITING
}
