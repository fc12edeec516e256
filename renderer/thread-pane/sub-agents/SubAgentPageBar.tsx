import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { SubAgentOpenRequestWatcher } from './SubAgentOpenRequestWatcher.tsx'

/** On a phone, a run that is opened from within this page replaces the page's content. */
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
