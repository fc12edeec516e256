import { createDeferredComponent } from '../../frame/deferred/createDeferredComponent.tsx'
import { Suspense, useState } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { isSideChatOrThreadWindow } from '../../runtime/bridge.ts'
import { isSideChatThread } from '../../state/app/sideChats.ts'
import { useAppStore } from '../../state/app/store.ts'
import { openSubAgentPanel } from './openSubAgentPanel.ts'
import { SubAgentOpenRequestWatcher } from './SubAgentOpenRequestWatcher.tsx'

const SubAgentOverlay = createDeferredComponent(
  async () => (await import('./SubAgentOverlay.tsx')).SubAgentOverlay,
)

/** Opens a pane's sub-agents in the side panel, or over the pane where it has none. */
export function SubAgentOpener({
  threadId,
  projectLocation,
}: {
  threadId: string
  projectLocation: ProjectLocation
}) {
  const [shownId, setShownId] = useState<string>()
  function open(parentItemId: string) {
    if (isSideChatOrThreadWindow() || isSideChatThread(threadId)) setShownId(parentItemId)
    else openSubAgentPanel(threadId, parentItemId, projectLocation)
  }
  function close() {
    setShownId(undefined)
    useAppStore.getState().requestComposerFocus(threadId)
  }
  return (
    <>
      <SubAgentOpenRequestWatcher threadId={threadId} projectLocation={projectLocation} onOpen={open} />
      {shownId && (
        <div
          role="presentation"
          className="absolute inset-0 z-30 bg-content"
          onKeyDown={({ key, defaultPrevented }) => key === 'Escape' && !defaultPrevented && close()}
        >
          <Suspense>
            <SubAgentOverlay key={shownId} threadId={threadId} parentItemId={shownId} onClose={close} />
          </Suspense>
        </div>
      )}
    </>
  )
}
