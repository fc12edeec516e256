import { Suspense } from 'react'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { DeferredPairingScreen } from '../deferred/deferredFeatures.ts'
import { BrowserRemoteConnectionGate } from '../../remote/browserClient/BrowserRemoteConnectionGate.tsx'
import { useRemoteServerConnection } from '../../remote/connect/useRemoteServerConnection.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { BrowserRuntimeServices } from '../browserServices/BrowserRuntimeServices.tsx'
import { PaneDndProvider } from '../drag/PaneDndProvider.tsx'
import { StaticDndProvider } from '../drag/StaticDndProvider.tsx'
import { OverlayHost } from '../overlays/OverlayHost.tsx'
import { useIsWorkspaceCovered } from '../overlays/useOverlayStack.ts'
import { CommandPalette } from '../palette/CommandPalette.tsx'
import { usePhonePage } from '../phone/usePhonePage.ts'
import { isFullPage, MobileFullPageRoute } from './MobileFullPageRoute.tsx'
import { type Readiness, RootEffects } from './RootEffects.tsx'
import { WorkspaceLayout } from './WorkspaceLayout.tsx'

/** The main window, once its stores are loaded. */
export function MainLayout(readiness: Readiness) {
  const DndProvider = useCompactLayout() ? StaticDndProvider : PaneDndProvider
  return (
    <>
      <RootEffects {...readiness} />
      <DndProvider>
        <Workspace />
        {/* Inside the drag provider, because the palette's rows can be dragged onto the panes. */}
        <CommandPalette />
      </DndProvider>
      <OverlayHost />
      <BrowserRuntimeServices />
    </>
  )
}

/**
 * Whether the browser can skip rendering the covered workspace, which also keeps it from focus, search and
 * screen readers. `inert` would do the same more slowly: every element inherits it, and would have to be
 * restyled.
 */
const CAN_SKIP_CONTENT = CSS.supports('content-visibility', 'hidden')

function Workspace() {
  const { checked } = useRemoteServerConnection()
  const page = usePhonePage()
  const isCovered = useIsWorkspaceCovered()
  return (
    <div
      inert={isCovered && !CAN_SKIP_CONTENT}
      data-covered={isCovered || undefined}
      className={`h-full ${isCovered ? '[content-visibility:hidden]' : ''}`}
    >
      {isFullPage(page) ? (
        <MobileFullPageRoute page={page} />
      ) : (
        <BrowserRemoteConnectionGate allowOffline checkingConnection={!checked} fallback={<Pairing />}>
          <WorkspaceLayout />
        </BrowserRemoteConnectionGate>
      )}
    </div>
  )
}

function Pairing() {
  return (
    <Suspense fallback={<CenteredLoader />}>
      <DeferredPairingScreen />
    </Suspense>
  )
}
