/*
 * Connects the panel and file editor stores to the layers that cover the main window. A surface
 * component reads from a store whether it is open, registers what Back does through
 * `useClosedByBack`, and hands the same state with a close function to `Surface`. Closing is a
 * change in the store: the layer then fades out, and its content unmounts after the fade. Project
 * settings and CI runs can also be a phone page driven by the same store state, so their layers
 * stay hidden while that page is open.
 */
import { type ReactNode, Suspense } from 'react'
import { requestEditorClose } from '../../files/editor/unsavedChanges.ts'
import { useClosedByBack } from '../../frame/controls/closedByBack.ts'
import { leavePage } from '../../frame/controls/leavePage.ts'
import {
  DeferredFileEditorOverlay,
  DeferredGitReviewOverlay,
  DeferredPullRequestsOverlay,
  DeferredSettingsOverlay,
} from '../deferred/deferredFeatures.ts'
import { ScreenLoader } from '../deferred/ScreenLoader.tsx'
import { worktreeReviewProps } from '../../git/worktreeReviewProps.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { isPullRequestsOverlayOpen } from '../../state/panels/overlays.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useProject } from '../../state/selectors/records.ts'
import { OverlayTracking } from '../analytics/SurfaceTracking.tsx'
import { AgentDiscoveryIndicator } from '../firstRun/AgentDiscoveryIndicator.tsx'
import { AnalyticsConsentCard } from '../firstRun/AnalyticsConsentCard.tsx'
import { WelcomePage } from '../firstRun/WelcomePage.tsx'
import { WhatsNewDialog } from '../news/WhatsNewDialog.tsx'
import { useInnerPageStore } from '../phone/innerPages.ts'
import { usePhonePage } from '../phone/usePhonePage.ts'
import { CiRunsScreen, ProjectSettingsScreen } from './contextScreens.tsx'
import { OverlaySurface } from './OverlaySurface.tsx'
import { WindowDialogs } from './WindowDialogs.tsx'

/** Everything that can cover the main window. Each part decides itself whether it is open. */
export function OverlayHost() {
  // The order of the surfaces here doesn't decide which one is on top. `OverlaySurface` stacks
  // them in the order they were opened: the first gets z-index 40, the next one 41.
  return (
    <>
      <WelcomePage />
      <WhatsNewDialog />
      <AnalyticsConsentCard />
      <AgentDiscoveryIndicator />
      <SettingsSurface />
      <ProjectSettingsSurface />
      <GitReviewSurface />
      <PullRequestsSurface />
      <CiRunsSurface />
      <FileEditorSurface />
      <WindowDialogs />
      <OverlayTracking />
    </>
  )
}

/**
 * The getter instead of the hook, so that callbacks read the state at the moment they run and
 * cause no subscription.
 */
const panels = usePanelStore.getState

/**
 * There are two ways to close. If the store closes the overlay, `open` is already false when the
 * fade ends, and `closeIfOpen` does nothing. After `dismissAll`, `open` is still true at that
 * point, so `close` runs and brings the store in line with the screen.
 */
function Surface({ open, close, children }: { open: boolean; close: () => void; children: ReactNode }) {
  // `dismissAll` only hides the overlay, so close it in its store once it has disappeared. Don't do that if
  // the store has already closed it: a phone's page uses the same store, and may be open by now.
  const closeIfOpen = () => open && close()
  // `Suspense` is inside the layer, so the layer already covers the window while the code of the
  // screen is loading.
  return (
    <OverlaySurface instantEnter open={open} onExited={closeIfOpen}>
      <Suspense fallback={<ScreenLoader />}>{children}</Suspense>
    </OverlaySurface>
  )
}

function SettingsSurface() {
  const isOpen = usePanelStore((state) => state.settingsOpen)
  const close = usePanelStore((state) => state.closeSettings)
  // The settings have several levels in a narrow window, as on a phone. Back goes up one of them.
  useClosedByBack(isOpen, () => {
    // Read at the time of the press, because the user may have changed the level since the last
    // render. With an inner settings page open, Back calls its `goUp` and the overlay stays.
    // Otherwise it closes the overlay.
    const { inner } = useInnerPageStore.getState()
    leavePage(inner?.page === 'settings' ? inner.goUp : close)
  })
  return (
    <Surface open={isOpen} close={close}>
      <DeferredSettingsOverlay onClose={close} />
    </Surface>
  )
}

function ProjectSettingsSurface() {
  const projectId = usePanelStore((state) => state.projectSettingsId)
  const section = usePanelStore((state) => state.projectSettingsSection)
  const close = usePanelStore((state) => state.closeProjectSettings)
  const isPage = usePhonePage() === 'projectSettings'
  // Uses the same condition as `open` below. While the phone page shows these settings, the hidden
  // overlay must neither react to Back nor clear the project id that the page needs.
  useClosedByBack(projectId !== null && !isPage, () => leavePage(close))
  return (
    <Surface open={projectId !== null && !isPage} close={close}>
      <ProjectSettingsScreen projectId={projectId} section={section} onClose={close} />
    </Surface>
  )
}

function GitReviewSurface() {
  // The context can outlast the overlay, because the review can also be a panel. It therefore
  // counts here only while the overlay flag is set.
  const context = usePanelStore((state) => (state.gitOverlayOpen ? state.gitReviewContext : null))
  const project = useProject(context?.projectId)
  const worktreePath = context?.worktreePath
  useClosedByBack(project !== undefined, closeGitReview)
  // Being open depends on the project that was found, not on the flag, so a context without a
  // known project shows no layer. The key contains the worktree path: going from the project
  // itself (`id:`) to one of its worktrees (`id:path`) mounts a new review instead of reusing the
  // state of the old one.
  return (
    <Surface open={project !== undefined} close={closeGitReview}>
      {project && (
        <DeferredGitReviewOverlay
          key={`${project.id}:${worktreePath ?? ''}`}
          project={project}
          {...(worktreePath && worktreeReviewProps(project, worktreePath, forgetGitReview))}
          onClose={closeGitReview}
        />
      )}
    </Surface>
  )
}

/**
 * Keeps the context if the review is set to show as a panel, since the panel still needs it.
 */
function closeGitReview(): void {
  panels().setGitOverlayOpen(false)
  if (!panels().gitReviewAsPanel) panels().setGitReviewContext(null)
}

/**
 * Drops the context even if the review shows as a panel, unlike `closeGitReview`. It is handed to
 * `worktreeReviewProps`, for reviews of a worktree.
 */
function forgetGitReview(): void {
  panels().setGitOverlayOpen(false)
  panels().setGitReviewContext(null)
}

function PullRequestsSurface() {
  const isOpen = usePanelStore(isPullRequestsOverlayOpen)
  const hasList = usePanelStore((state) => state.pullRequestsOverlayOpen)
  const hasPullRequest = usePanelStore((state) => state.prReviewContext !== null)
  const close = usePanelStore((state) => state.closePullRequestsOverlay)
  // On a phone, a pull request's CI run opens as a page, which is below all overlays. So hide this overlay
  // while that page is open.
  const isCovered = usePhonePage() === 'githubActions'
  // The list and a single pull request share this overlay but register separately. Leaving the
  // pull request clears only its context, so an open list remains.
  useClosedByBack(hasList && !isCovered, () => leavePage(close))
  useClosedByBack(hasPullRequest && !isCovered, () => leavePage(() => panels().setPrReviewContext(null)))
  return (
    <Surface open={isOpen && !isCovered} close={close}>
      <DeferredPullRequestsOverlay onClose={close} />
    </Surface>
  )
}

function CiRunsSurface() {
  const context = usePanelStore((state) => state.githubActionsContext)
  const isPage = usePhonePage() === 'githubActions'
  const close = () => panels().setGitHubActionsContext(null)
  useClosedByBack(context !== null && !isPage, close)
  // `context` is already null when the fade starts, and `CiRunsScreen` then renders nothing. The
  // last content stays visible only because `OverlaySurface` holds its children while it is
  // closed.
  return (
    <Surface open={context !== null && !isPage} close={close}>
      <CiRunsScreen context={context} onClose={close} />
    </Surface>
  )
}

function FileEditorSurface() {
  // Both parts are needed: another overlay mode, or fullscreen without a root context, leaves the
  // layer closed. `close` resets only the mode.
  const isOpen = useFileEditorStore(
    (state) => state.overlayMode === 'fullscreen' && state.rootContext !== null,
  )
  const close = () => useFileEditorStore.getState().setOverlayMode(null)
  // The editor asks about unsaved text first, and stays open if the user cancels.
  useClosedByBack(isOpen, () => void requestEditorClose(close))
  return (
    <Surface open={isOpen} close={close}>
      <DeferredFileEditorOverlay onClose={close} />
    </Surface>
  )
}
