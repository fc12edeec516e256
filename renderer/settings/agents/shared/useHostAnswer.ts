import { useEffect, useEffectEvent, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { useAgentHostAdapter } from '../host/agentHostContext.tsx'

/** Asks once for each host and subject, and again when the host is back. Nothing while offline, or after a failure. */
export function useHostAnswer<Answer>(subject: string, ask: () => Promise<Answer>): Answer | undefined {
  const { key, isOnline } = useAgentHostAdapter()
  const [answer, setAnswer] = useState<Answer>()
  const askNow = useEffectEvent(ask)
  useEffect(() => {
    let isWanted = true
    if (isOnline) ignoreFailure(askNow().then((told) => isWanted && setAnswer(told)))
    return () => {
      isWanted = false
      setAnswer(undefined)
    }
  }, [key, isOnline, subject])
  return answer
}
