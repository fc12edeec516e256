import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { SubAgentOpenRequestWatcher } from './SubAgentOpenRequestWatcher.tsx'

/**
 * On a phone, sub-agents are shown on a page of their own. If the user opens another sub-agent from there, it
 * replaces the content of that page.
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
