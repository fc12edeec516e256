import { useEffect, useEffectEvent } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { useAppStore } from '../../state/app/store.ts'

type Props = {
  threadId: string
  projectLocation: ProjectLocation | null
  onOpen: (parentItemId: string, projectLocation: ProjectLocation | null) => void
}

/**
 * Handles requests to open a sub-agent. Rows and docks send them, because only the view around those can
 * decide where the sub-agent opens.
 */
export function SubAgentOpenRequestWatcher({ threadId, projectLocation, onOpen }: Props) {
  const requestedId = useAppStore((state) => state.openSubAgentByThread[threadId])
  const open = useEffectEvent((parentItemId: string) => onOpen(parentItemId, projectLocation))
  useEffect(() => {
    if (!requestedId) return
    open(requestedId)
    useAppStore.getState().closeSubAgent(threadId)
  }, [threadId, requestedId])
  return null
}
