import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { SubAgentOpenRequestWatcher } from './SubAgentOpenRequestWatcher.tsx'

/**
 * On a phone, the side panel is a page. Opening another sub-agent from within that page replaces its content.
 */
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
