/*
 * Chooses what fills the main area. A phone page comes first, and otherwise the `view` in the app
 * store decides. Drafts and threads are checked against the stored records before they are shown,
 * while an experiment's id is passed on unchecked. Pages loaded on demand suspend into the one
 * `Suspense` boundary of `MainContentRouter`, which shows the loader until their code arrives.
 */
import { createDeferredComponent } from '../deferred/createDeferredComponent.tsx'
import { ScreenLoader } from '../deferred/ScreenLoader.tsx'
import { DeferredDraftViewHost } from '../deferred/deferredFeatures.ts'
import { type ReactNode, Suspense } from 'react'
import { BrowserRemoteConnectionGate } from '../../remote/browserClient/BrowserRemoteConnectionGate.tsx'
import { useAppStore } from '../../state/app/store.ts'
import type { AppState } from '../../state/app/types.ts'
import { getDraftPaneProjectId } from '../../state/drafts/draftPaneId.ts'
import { projectsById, threadsById, useProject } from '../../state/selectors/records.ts'
import { HomeView } from '../home/HomeView.tsx'
import { usePhonePage } from '../phone/usePhonePage.ts'
import { PaneArea } from './PaneArea.tsx'

/**
 * The dynamic imports below keep these pages from loading together with this module. Each loader
 * picks the named export, which is the component itself.
 */
const MobileUtilityPage = createDeferredComponent(
  async () => (await import('../phone/MobileUtilityPage.tsx')).MobileUtilityPage,
)
const ExperimentComparisonView = createDeferredComponent(
  async () =>
    (await import('../../automation/experiments/view/ExperimentComparisonView.tsx')).ExperimentComparisonView,
)
const SchedulesView = createDeferredComponent(
  async () => (await import('../../automation/schedules/SchedulesView.tsx')).SchedulesView,
)
const PullRequestsView = createDeferredComponent(
  async () => (await import('../../forge/pull-requests/list/PullRequestsView.tsx')).PullRequestsView,
)

/** The content of the main area. Shows the home view if the open thread or project no longer exists. */
export function MainContentRouter() {
  const page = usePhonePage()
  return <Suspense fallback={<ScreenLoader />}>{page ? <MobileUtilityPage /> : <CurrentView />}</Suspense>
}

function CurrentView() {
  const view = useAppStore((state) => state.view)
  const hasKnownPane = useAppStore(selectHasKnownPane)
  // Hooks can't be called inside the `switch`, so this one runs for every kind of view and gets
  // null when there is no draft.
  const draftProject = useProject(view.kind === 'draft' ? view.projectId : null)
  switch (view.kind) {
    case 'experiment':
      // The key remounts the page when another experiment is opened, so that no local state
      // carries over from the previous one.
      return <ExperimentComparisonView key={view.experimentId} experimentId={view.experimentId} />
    case 'schedules':
      return (
        // Keep this page mounted while the host is offline. Otherwise, an open schedule editor would close
        // when the connection is lost.
        <HostPage allowOffline>
          <SchedulesView />
        </HostPage>
      )
    case 'pullRequests':
      return (
        <HostPage>
          <PullRequestsView />
        </HostPage>
      )
    case 'draft':
      return draftProject ? (
        <DeferredDraftViewHost key={draftProject.id} project={draftProject} />
      ) : (
        <HomeView />
      )
    case 'thread':
      // One known pane is enough to show the whole layout, including panes whose records are
      // missing.
      return hasKnownPane ? <PaneArea view={view} /> : <HomeView />
    case 'home':
      return <HomeView />
    default:
      // If a new kind of view is added to the type without a case above, this line no longer
      // compiles.
      return view satisfies never
  }
}

/**
 * Scrolls a page that depends on the host and puts it behind the connection gate. The stable
 * gutter reserves room for the scrollbar, so the content doesn't shift sideways when it appears.
 */
function HostPage({ children, allowOffline }: { children: ReactNode; allowOffline?: boolean }) {
  return (
    <div className="h-full overflow-y-auto [scrollbar-gutter:stable]">
      <BrowserRemoteConnectionGate allowOffline={allowOffline}>{children}</BrowserRemoteConnectionGate>
    </div>
  )
}

/**
 * Returns a boolean, so `CurrentView` renders again only when the answer flips, not whenever a
 * thread changes.
 */
function selectHasKnownPane({ view, projects, threads }: AppState): boolean {
  return (
    view.kind === 'thread' &&
    view.panes.some((paneId) => {
      // A pane id stands for either a draft or a thread, and null means a thread. For example,
      // with a deleted thread next to a draft whose project exists, the result is still true.
      const projectId = getDraftPaneProjectId(paneId)
      return projectId === null ? threadsById(threads).has(paneId) : projectsById(projects).has(projectId)
    })
  )
}
