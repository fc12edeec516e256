import { useEffect, useState } from 'react'
import type { AgentVisionSnapshot } from '../../../contracts/records/threads/agentVision.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { followAgentVision } from './followAgentVision.ts'

/**
 * Returns what the thread's agent saw last, if it controls a screen. Not updated while `enabled` is false.
 */
export function useAgentVision(
  { id, remoteServerId, remoteId }: Thread,
  enabled: boolean,
  preview: boolean,
): AgentVisionSnapshot | undefined {
  const [seen, setSeen] = useState<{ threadId: string; snapshot: AgentVisionSnapshot | undefined }>()
  useEffect(() => {
    if (!enabled) return
    return followAgentVision(id, preview, (snapshot) => setSeen({ threadId: id, snapshot }))
  }, [id, remoteServerId, remoteId, enabled, preview])
  return seen?.threadId === id ? seen.snapshot : undefined
}
