/*
 * Assembles the main window's workspace by filling the slots of the page layout with the sidebar,
 * the content and the side panels. A compact window leaves out the side panels and the browser
 * host, and takes its header from the phone header hook. The content area keeps the panes and the
 * file editor side by side, so that one can cover the other without replacing it.
 */
import { startTransition, Suspense } from 'react'
import { appName } from '../../boot/productName.ts'
import { DeferredBrowserHost, DeferredFileEditorPanel } from '../deferred/deferredFeatures.ts'
import { memo } from '../../frame/text/memo.ts'
import { useHasBeenTrue } from '../../frame/util/useHasBeenTrue.ts'
import { MainGitPanel } from '../../git/MainGitPanel.tsx'
import { readBridge } from '../../runtime/bridge.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { AppSidebar } from '../../sidebar/AppSidebar.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { closeRightPanel } from '../../threads/actions/panels/rightPanel.ts'
import { MainRightPanel } from '../docks/MainRightPanel.tsx'
import { MainPanelDropZone } from '../drag/MainPanelDropZone.tsx'
import { PageLayout } from '../frame/PageLayout.tsx'
import { KeepAliveThreadPanes } from '../panes/KeepAliveThreadPanes.tsx'
import { MainContentRouter } from '../panes/MainContentRouter.tsx'
import { navigateMobileBack } from '../phone/pageHistory.ts'
import { WorkspaceToolbar } from '../toolbar/WorkspaceToolbar.tsx'
import { dismissSidePanel } from './dismissSidePanel.ts'
import { usePhoneHeader } from './usePhoneHeader.tsx'

/* Memoized, so that a new title or header on a phone doesn't render the sidebar and the content again. */
const Sidebar = memo(AppSidebar)
/**
 * Takes no props, so it follows the window and the editor through its own hooks.
 */
const Content = memo(MainContent)

/** The sidebar, the panes and the panels around them. */
export function WorkspaceLayout() {
  const isCompact = useCompactLayout()
  // Besides filling the header, `compactHome` decides about the toolbar below: a compact window
  // shows it only at home, a wide one in any view.
  const phoneHeader = usePhoneHeader()
  const channel = readBridge()?.channel
  return (
    <PageLayout
      {...phoneHeader}
      mobileNavigation
      title={appName(channel)}
      titleNode={<Wordmark isNightly={channel === 'nightly'} />}
      onTitleClick={() => startTransition(() => useAppStore.getState().openHome())}
      onCompactBack={navigateMobileBack}
      sidebarHeaderChildren={(!isCompact || phoneHeader.compactHome) && <WorkspaceToolbar />}
      sidebar={<Sidebar />}
      content={<Content />}
      rightPanel={!isCompact && <MainRightPanel />}
      gitPanel={!isCompact && <MainGitPanel />}
      onRequestClosePanels={closeRightPanel}
      onDismissRightOverlay={dismissSidePanel}
    />
  )
}

function MainContent() {
  const isCompact = useCompactLayout()
  // The editor covers the content only in modal mode and with something open. In another mode, the
  // panes stay usable.
  const isBehindEditor = useFileEditorStore(
    (state) => state.rootContext !== null && state.overlayMode === 'modal',
  )
  // Kept apart from the current state, so that the editor isn't loaded before its first use and
  // stays mounted after it closes.
  const hasEditor = useHasBeenTrue(isBehindEditor)
  // The editor must stay outside the inert element, or it couldn't be used either. Each deferred
  // part has its own Suspense boundary, so loading one doesn't hide the others.
  return (
    <MainPanelDropZone>
      <div inert={isBehindEditor} className="contents">
        <MainContentRouter />
        <Suspense>
          <KeepAliveThreadPanes />
        </Suspense>
      </div>
      <Suspense>{hasEditor && <DeferredFileEditorPanel />}</Suspense>
      <Suspense>{!isCompact && <DeferredBrowserHost />}</Suspense>
    </MainPanelDropZone>
  )
}

/**
 * Asks for the name without a channel, because the badge marks a nightly build separately.
 */
function Wordmark({ isNightly }: { isNightly: boolean }) {
  return (
    <span className="flex items-center gap-1.5 font-semibold tracking-tight">
      {appName(undefined)}
      {isNightly && (
        <span className="rounded-sm bg-default-soft px-1 text-2xs font-medium tracking-normal text-muted uppercase">
          Nightly
        </span>
      )}
    </span>
  )
}
