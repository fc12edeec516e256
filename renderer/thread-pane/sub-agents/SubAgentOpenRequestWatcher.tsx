import { useEffect, useEffectEvent } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { useAppStore } from '../../state/app/store.ts'

type Props = {
  threadId: string
  projectLocation: ProjectLocation | null
  onOpen: (parentItemId: string, projectLocation: ProjectLocation | null) => void
}

/**
 * Opens a sub-agent when the user selects it in the conversation or in a panel. The conversation and the
 * panels only send a request, because the view around them decides where the sub-agent opens.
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
