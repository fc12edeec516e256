import { type ReactNode, useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import { useStore } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { ThreadDraftView } from '../../drafts/ThreadDraftView.tsx'
import { quickDraftId } from '../../state/drafts/draftIdsOfProject.ts'
import { DraftProjectSwitcher } from '../../drafts/view/DraftProjectSwitcher.tsx'
import { Button } from '../../frame/controls/Button.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { AppProvider } from '../../frame/provider/AppProvider.tsx'
import { t } from '../../frame/text/t.ts'
import { listProjectWslDistros } from '../../projects/listProjectWslDistros.ts'
import { projectLabel } from '../../projects/projectLabel.ts'
import { useManagedRootCatalogStatus } from '../../remote/catalog/managedRootStatus.ts'
import { readAgentStatuses } from '../../shell/layout/useStartupAgentStatuses.ts'
import { useRemoteServerConnection } from '../../remote/connect/useRemoteServerConnection.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { useWindowSurfaceTracking } from '../../shell/analytics/useProductViewTracking.ts'
import { useKeybindingStore } from '../../shell/keys/useKeybindingStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isEmptyDraft } from '../../state/drafts/draftContent.ts'
import { hasAppStoreHydrated, subscribeAppStoreHydration } from '../../state/hydration/appStoreHydration.ts'
import { useProjectAgentStatuses } from '../../state/selectors/agentStatuses.ts'
import { ImageLightboxHost } from '../../timeline/media/ImageLightboxHost.tsx'
import { createQuickComposer } from './createQuickComposer.ts'
import { pickQuickComposerProject } from './pickQuickComposerProject.ts'

const CATALOG_WAIT_MS = 1500

/** The small window that starts a thread from anywhere. */
export function App() {
  useRemoteServerConnection()
  const isReady = useQuickComposerReady()
  useWindowSurfaceTracking('quick_composer', isReady)
  return (
    <AppProvider contentReady={isReady} syncWindowChrome={false}>
      {isReady ? (
        <QuickComposerPanel />
      ) : (
        <div role="status" className="grid h-full place-items-center bg-content">
          <PixelLoader size="sm" />
        </div>
      )}
      <ImageLightboxHost />
    </AppProvider>
  )
}

function useQuickComposerReady(): boolean {
  const isHydrated = useSyncExternalStore(subscribeAppStoreHydration, hasAppStoreHydrated)
  const isStarting = useManagedRootCatalogStatus().status === 'starting'
  const [hasWaited, setWaited] = useState(false)
  const [isReady, setReady] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setWaited(true), CATALOG_WAIT_MS)
    return () => clearTimeout(timer)
  }, [])
  if (!isReady && isHydrated && (!isStarting || hasWaited)) setReady(true)
  return isReady
}

type QuickComposer = ReturnType<typeof createQuickComposer>

function QuickComposerPanel() {
  const [quick] = useState(createQuickComposer)
  const { phase, pending } = useStore(quick.store)
  const [selectedId, setSelectedId] = useState<string>()
  const hasHomeScope = useSharedSettingsStore((settings) => settings.homeScopeEnabled)
  /**
   * The project that this window showed last. Used again if the main window shows no project, or one that
   * isn't in the stored state.
   */
  const [lastShownId, setLastShownId] = useState<string>()
  const picked = useAppStore((state) =>
    pickQuickComposerProject(state, selectedId, hasHomeScope, lastShownId),
  )
  if (picked && picked.id !== lastShownId) setLastShownId(picked.id)
  const project = pending?.project ?? picked
  const chooseAnew = useEffectEvent(() => setSelectedId(whereTextWaits(lastShownId)))
  useEffect(() => followShell(quick, () => chooseAnew()), [quick])

  return (
    <main
      aria-label={t('Quick composer')}
      className={`quick-composer-root quick-composer-root--${phase} relative flex h-full flex-col justify-center bg-content p-3`}
    >
      <button
        type="button"
        tabIndex={-1}
        aria-label={t('Close the quick composer')}
        className="quick-composer-dismiss-backdrop absolute inset-0 cursor-default"
        onClick={() => quick.dismiss()}
      />
      <div
        data-overlay-surface=""
        inert={pending !== undefined}
        aria-busy={pending !== undefined}
        className={`quick-composer-frame relative transition-opacity duration-150 ease-out motion-reduce:transition-none ${phase === 'closing' ? 'opacity-0' : ''}`}
      >
        {project ? (
          <ProjectDraft quick={quick} project={project} onProjectChange={setSelectedId} />
        ) : (
          <Status>
            {t('There is no project to start a thread in.')}
            <Button size="sm" variant="secondary" onPress={() => quick.dismiss({ focusMainWindow: true })}>
              {t('Open the main window')}
            </Button>
          </Status>
        )}
      </div>
    </main>
  )
}

/**
 * Returns the id of the last project if it has an unsent draft, so that the window opens with that text.
 * Otherwise, the window selects a project again.
 */
function whereTextWaits(projectId: string | undefined): string | undefined {
  const draft = useAppStore.getState().draftContents[quickDraftId(projectId ?? '')]
  return draft && !isEmptyDraft(draft) ? projectId : undefined
}

function followShell(quick: QuickComposer, chooseProject: () => void): () => void {
  const bridge = readBridge()
  function appear(): void {
    quick.show()
    document.querySelector<HTMLElement>('[data-composer-input-anchor] [contenteditable]')?.focus()
    ignoreFailure(refreshQuickComposerAgents())
    ignoreFailure(useKeybindingStore.getState().load())
  }
  appear()
  // Menus and suggestions handle Escape first.
  const dismissOnEscape = ({ key, defaultPrevented, isComposing }: KeyboardEvent) => {
    if (key === 'Escape' && !defaultPrevented && !isComposing) quick.dismiss()
  }
  window.addEventListener('keydown', dismissOnEscape)
  const stops = [
    () => window.removeEventListener('keydown', dismissOnEscape),
    bridge?.onQuickComposerShown?.(() => {
      chooseProject()
      appear()
      ignoreFailure(useRemoteServersStore.getState().verifyConnections())
    }),
    bridge?.onQuickComposerDismissRequested?.(() => quick.dismiss()),
    quick.stop,
  ]
  return () => stops.forEach((stop) => stop?.())
}

/**
 * Reloads the agents' status, and the stored state, which contains the project that the main window shows.
 */
async function refreshQuickComposerAgents(): Promise<void> {
  await useAppStore.persist.rehydrate()
  await readAgentStatuses(listProjectWslDistros())
}

type ProjectDraftProps = {
  quick: QuickComposer
  project: Project
  onProjectChange: (projectId: string) => void
}

function ProjectDraft({ quick, project, onProjectChange }: ProjectDraftProps) {
  const { phase, pending, sendCount } = useStore(quick.store)
  const agents = useProjectAgentStatuses(project)
  const agentStatuses = pending?.agentStatuses ?? agents.agentStatuses
  const disabledAgents = useHostSetting(project.remoteServerId, 'disabledAgents')
  const host = useRemoteServersStore((servers) => servers.runtime[project.remoteServerId ?? ''])
  const hasAgent = agentStatuses.some(({ installed, kind }) => installed && !disabledAgents.includes(kind))

  function obstacle(): ReactNode {
    if (!hasAgent && agents.isDetectingAgents) {
      return (
        <>
          <PixelLoader size="sm" />
          {t('Looking for agents…')}
        </>
      )
    }
    if (host?.status === 'offline' || host?.status === 'error')
      return host.message ?? t('The host is offline.')
    return hasAgent ? undefined : t('No agent is installed on this machine.')
  }
  const status = !pending && obstacle()
  if (status) {
    return (
      <>
        <div data-draft-controls="" className="flex">
          <DraftProjectSwitcher
            quickComposer
            variant="compact"
            currentProjectId={project.id}
            onSelectProject={onProjectChange}
          />
        </div>
        <Status>{status}</Status>
      </>
    )
  }
  return (
    <ThreadDraftView
      key={`${project.id}:${sendCount}`}
      quickComposer
      project={project}
      agentStatuses={agentStatuses}
      submissionPending={pending !== undefined}
      isLeaving={phase === 'closing'}
      composerPlaceholder={t('Start a thread in {name}', { name: projectLabel(project) })}
      pickFiles={agents.pickFiles ?? readBridge()?.pickQuickComposerFiles}
      importFiles={agents.importFiles}
      lastDraftConfig={project.lastDraftConfig}
      onProjectChange={onProjectChange}
      onStart={(input) => quick.send({ project, agentStatuses }, input)}
    />
  )
}

function Status({ children }: { children: ReactNode }) {
  return (
    <div
      role="status"
      className="quick-composer-status flex min-h-24 items-center justify-center gap-3 text-muted"
    >
      {children}
    </div>
  )
}
