/*
 * Turns a thread's pending request to open a sub-agent into a visible view. The watcher takes the
 * request from the store and calls `open`, which hands the run to the side panel if there is one.
 * Otherwise `open` keeps the id in local state, and the overlay covers the pane until it is
 * closed.
 */
import { isComposing } from '../../frame/util/isComposing.ts'
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { type KeyboardEvent, Suspense, use, useState } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { HasSidePanelContext } from '../../shell/chrome/panelContexts.ts'
import { useAppStore } from '../../state/app/store.ts'
import { openSubAgentPanel } from './openSubAgentPanel.ts'
import { SubAgentOpenRequestWatcher } from './SubAgentOpenRequestWatcher.tsx'

const SubAgentOverlay = createDeferredComponent(
  async () => (await import('./SubAgentOverlay.tsx')).SubAgentOverlay,
)

/** Opens a pane's sub-agents in the side panel, or over the pane if there is no side panel. */
export function SubAgentOpener({
  threadId,
  projectLocation,
}: {
  threadId: string
  projectLocation: ProjectLocation
}) {
  // Also serves as the overlay's key, so opening another run mounts a fresh overlay with its own
  // subscription.
  const [shownId, setShownId] = useState<string>()
  const hasSidePanel = use(HasSidePanelContext)
  function open(parentItemId: string) {
    if (!hasSidePanel) setShownId(parentItemId)
    else openSubAgentPanel(threadId, parentItemId, projectLocation)
  }
  // The focused element can disappear together with the overlay, so focus is requested for the
  // thread's composer.
  function close() {
    setShownId(undefined)
    useAppStore.getState().requestComposerFocus(threadId)
  }
  function handleKeyDown(event: KeyboardEvent): void {
    // An Escape that something inside the overlay has already handled, or that belongs to text
    // composition, must not close it.
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return
    // Keep Escape from also closing the view behind this one, such as a conversation in a panel.
    event.preventDefault()
    close()
  }
  return (
    <>
      <SubAgentOpenRequestWatcher threadId={threadId} projectLocation={projectLocation} onOpen={open} />
      {shownId && (
        <div role="presentation" className="absolute inset-0 z-30 bg-content" onKeyDown={handleKeyDown}>
          <Suspense>
            <SubAgentOverlay key={shownId} threadId={threadId} parentItemId={shownId} onClose={close} />
          </Suspense>
        </div>
      )}
    </>
  )
}
