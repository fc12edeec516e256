import { useEffect, useRef } from 'react'
import {
  threadVoiceSession,
  useThreadVoiceStore,
  type VoiceStartRequest,
} from '../../composer/voice/threadVoiceSession.ts'

/** A spoken conversation with a thread that isn't there yet: the microphone first, then the launch. */
export function useDraftVoiceStart(scopeId: string) {
  const isActive = useThreadVoiceStore((voice) => voice.scopeId === scopeId)
  const isLaunched = useRef(false)
  // The launch itself takes the view away, and the conversation must go on.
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
