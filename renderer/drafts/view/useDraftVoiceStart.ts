import { useEffect, useRef } from 'react'
import {
  threadVoiceSession,
  useThreadVoiceStore,
  type VoiceStartRequest,
} from '../../composer/voice/threadVoiceSession.ts'

/** Starts a voice conversation with a new thread. Requests the microphone first, then launches the thread. */
export function useDraftVoiceStart(scopeId: string) {
  const isActive = useThreadVoiceStore((voice) => voice.scopeId === scopeId)
  const isLaunched = useRef(false)
  // If this view closes because the new thread was launched, let the voice conversation continue.
  useEffect(() => () => (isLaunched.current ? undefined : threadVoiceSession.stopScope(scopeId)), [scopeId])

  function start(
    capability: VoiceStartRequest['capability'],
    launch: (threadId: string) => Promise<boolean>,
  ): void {
    const threadId = crypto.randomUUID()
    async function prepare(): Promise<void> {
      isLaunched.current = true
      isLaunched.current = await launch(threadId)
      if (!isLaunched.current) threadVoiceSession.stopScope(threadId)
    }
    void threadVoiceSession.start({ threadId, scopeId, capability, prepare })
  }
  return { isActive, start }
}
