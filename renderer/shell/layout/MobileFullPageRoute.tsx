/*
 * Defines which phone pages replace the workspace and renders the open one. The main layout asks
 * the type guard first and mounts this route only for a matching page. What a page shows comes
 * from the panel store, and closing it goes back through the phone's page history.
 */
import { Suspense } from 'react'
import { DeferredMobileWorkspacePage, DeferredSettingsOverlay } from '../deferred/deferredFeatures.ts'
import { ScreenLoader } from '../deferred/ScreenLoader.tsx'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { CiRunsScreen, ProjectSettingsScreen } from '../overlays/contextScreens.tsx'
import { navigateMobileBack } from '../phone/pageHistory.ts'

/**
 * The type and the guard both derive from this list. A name added here also needs a branch in the
 * route, which would otherwise render nothing for it.
 */
const FULL_PAGES = ['workspace', 'settings', 'projectSettings', 'githubActions'] as const
type FullPage = (typeof FULL_PAGES)[number]

export const isFullPage = (page: string | null): page is FullPage => FULL_PAGES.some((full) => full === page)

/** Renders the phone pages that replace the whole workspace layout, including its header. */
export function MobileFullPageRoute({ page }: { page: FullPage }) {
  const projectId = usePanelStore((state) => state.projectSettingsId)
  const section = usePanelStore((state) => state.projectSettingsSection)
  const ciContext = usePanelStore((state) => state.githubActionsContext)
  return (
    <Suspense fallback={<ScreenLoader />}>
      {page === 'workspace' && <DeferredMobileWorkspacePage />}
      {page === 'settings' && (
        <DeferredSettingsOverlay onClose={navigateMobileBack} onBack={navigateMobileBack} />
      )}
      {page === 'projectSettings' && (
        <ProjectSettingsScreen projectId={projectId} section={section} onClose={navigateMobileBack} />
      )}
      {page === 'githubActions' && <CiRunsScreen context={ciContext} onClose={navigateMobileBack} />}
    </Suspense>
  )
}
