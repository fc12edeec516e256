import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { SubAgentOpenRequestWatcher } from './SubAgentOpenRequestWatcher.tsx'

/** A run that is asked for from within the phone's page takes that page's place. */
export function SubAgentPageBar({ threadId }: { threadId: string }) {
  const context = usePanelStore((state) => state.subAgentPanelContext)
  return (
    context && (
      <SubAgentOpenRequestWatcher
        threadId={threadId}
        projectLocation={null}
        onOpen={(parentItemId) =>
          usePanelStore.getState().setSubAgentPanelContext({ ...context, parentItemId })
        }
      />
    )
  )
}
