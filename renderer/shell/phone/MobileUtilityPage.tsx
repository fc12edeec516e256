/*
 * Renders the utility page whose name the panel store holds, by looking up its component in a
 * table. Pages that depend on a machine read it through useCurrentMachine or usePageMachine, and
 * their pickers pass the chosen key to the settings host store. Some pages put their content in a
 * scrolling container behind a connection gate. Several load their main component through a
 * dynamic import.
 */
import { type ComponentType, type ReactNode, Suspense } from 'react'
import { PortsPanel } from '../../files/ports/PortsPanel.tsx'
import { PullRequestsView } from '../../forge/pull-requests/list/PullRequestsView.tsx'
import { createDeferredComponent } from '../deferred/createDeferredComponent.tsx'
import { ScreenLoader } from '../deferred/ScreenLoader.tsx'
import { DeferredDevTerminalPanel } from '../deferred/deferredFeatures.ts'
import { RemoteServerPicker } from '../../projects/machines/RemoteServerPicker.tsx'
import { ProjectsManagerSheet } from '../../projects/phone/ProjectsManagerSheet.tsx'
import { BrowserRemoteConnectionGate } from '../../remote/browserClient/BrowserRemoteConnectionGate.tsx'
import { useSettingsHostStore } from '../../remote/browserClient/useSettingsHostStore.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { isPullRequestsOverlayOpen } from '../../state/panels/overlays.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { UsagePanel } from '../../usage/UsagePanel.tsx'
import { PanelMachineChip } from '../chrome/PanelMachineChip.tsx'
import { MobileMachineToolbar } from './MobileMachineToolbar.tsx'
import { NotesPage } from './NotesPage.tsx'
import { MobilePageHeaderActions } from './pageSlots.tsx'
import { SubAgentUtilityPage } from './SubAgentUtilityPage.tsx'
import { useCurrentMachine, usePageMachine } from './useCurrentMachine.ts'

const SchedulesView = createDeferredComponent(
  async () => (await import('../../automation/schedules/SchedulesView.tsx')).SchedulesView,
)

const ProfileSettings = createDeferredComponent(
  async () => (await import('../../usage/profile/ProfileSettings.tsx')).ProfileSettings,
)

const BrowserPhonePage = createDeferredComponent(
  async () => (await import('../../browser/BrowserPhonePage.tsx')).BrowserPhonePage,
)

/**
 * A name without an entry gives undefined. Partial makes the type say so, and MobileUtilityPage
 * has to check for it before rendering.
 */
const PAGES: Partial<Record<string, ComponentType>> = {
  usage: UsagePanel,
  terminal: TerminalPage,
  profile: ProfilePage,
  browser: BrowserPage,
  ports: PortsPanel,
  notes: NotesPage,
  pullRequests: PullRequestsPage,
  schedules: SchedulesPage,
  projects: ProjectsPage,
  subagent: SubAgentUtilityPage,
}

/** The page that is open on a phone, without its header, which the workspace layout renders. */
export function MobileUtilityPage() {
  const page = usePanelStore((panels) => panels.mobileUtilityPage)
  const Page = PAGES[page ?? '']
  // While the overlay for pull requests is open, the page beneath it stays mounted but is inert,
  // so it takes neither focus nor clicks.
  const isCovered = usePanelStore(isPullRequestsOverlayOpen)
  return (
    <div inert={isCovered} className="relative h-full">
      {Page && <Page />}
    </div>
  )
}

/**
 * Reads the store when called rather than during rendering, so it needs no hook and is the same
 * function for every page that uses it.
 */
const closePage = () => usePanelStore.getState().closeMobileUtilityPage()

/**
 * A picker may report null. That is ignored, and the machine chosen before stays in place.
 */
function chooseMachine(key: string | null): void {
  if (key) useSettingsHostStore.getState().choose(key)
}

function HostPage({ children }: { children: ReactNode }) {
  return (
    <BrowserRemoteConnectionGate allowOffline>
      <div className="h-full overflow-y-auto">{children}</div>
    </BrowserRemoteConnectionGate>
  )
}

/**
 * The span around the machine chip is hidden while it's empty, as its padding would otherwise
 * still take up room in the header.
 */
function TerminalPage() {
  return (
    <>
      <MobilePageHeaderActions>
        <span className="flex max-w-56 pe-2 empty:hidden">
          <PanelMachineChip tab="terminal" size="full" />
        </span>
      </MobilePageHeaderActions>
      <Suspense fallback={<ScreenLoader />}>
        <DeferredDevTerminalPanel hideHeader positionOverride="mobile" onEmpty={closePage} />
      </Suspense>
    </>
  )
}

function ProfilePage() {
  return (
    <HostPage>
      <div className="px-4 pt-3 pb-20">
        <ProfileSettings />
      </div>
    </HostPage>
  )
}

function BrowserPage() {
  // Without a current machine only the picker is left out. The page itself is rendered either way.
  const machine = useCurrentMachine()
  return (
    <>
      <MobilePageHeaderActions>
        {machine && <RemoteServerPicker opensUpward value={machine.key} onChange={chooseMachine} />}
      </MobilePageHeaderActions>
      <Suspense fallback={<ScreenLoader />}>
        <BrowserPhonePage />
      </Suspense>
    </>
  )
}

function PullRequestsPage() {
  const { isOwn, key } = usePageMachine()
  // The own machine needs neither the connection gate nor the machine props. For another machine,
  // the key remounts the view when the machine changes, so no component state carries over from
  // the previous one.
  if (isOwn) return <PullRequestsView />
  if (!key) return null
  return (
    <HostPage>
      <PullRequestsView key={key} desktopId={key} onDesktopChange={chooseMachine} />
    </HostPage>
  )
}

function SchedulesPage() {
  const { isOwn, key } = usePageMachine()
  // Nothing is shown only if the machine isn't the own one and has no key either. Here the key
  // decides about the machine props, so an own machine with a key gets them too, unlike on the
  // page for pull requests.
  if (!isOwn && !key) return null
  return (
    <HostPage>
      {key ? <SchedulesView key={key} desktopId={key} onDesktopChange={chooseMachine} /> : <SchedulesView />}
    </HostPage>
  )
}

function ProjectsPage() {
  const machine = useCurrentMachine()
  const runtime = useRemoteServersStore((state) => machine && state.runtime[machine.key])
  // Serves as a fallback while the runtime has no project list, so that the page can still show
  // projects. An empty list from the runtime counts as an answer and isn't replaced. Both
  // selectors run before the return below because hooks must be called on every render.
  const lastKnown = useRemoteServersStore((state) => machine && state.lastKnownProjects[machine.key])
  if (!machine) return null
  return (
    <>
      <ProjectsManagerSheet
        presentation="page"
        server={machine.server}
        projects={runtime?.projects ?? lastKnown ?? []}
        isOnline={runtime?.status === 'online'}
        onClose={closePage}
      />
      <MobileMachineToolbar desktopId={machine.key} onDesktopChange={chooseMachine} />
    </>
  )
}
