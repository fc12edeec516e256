import { DeferredGitHubActionsView, DeferredProjectSettingsOverlay } from '../deferred/deferredFeatures.ts'
import { BrowserRemoteConnectionGate } from '../../remote/browserClient/BrowserRemoteConnectionGate.tsx'
import type { GitHubActionsContext } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

/*
 * Screens that are an overlay in a wide window and a page on a phone. They render nothing while there is no
 * project or run to show.
 */

type Closable = { onClose: () => void }

export function ProjectSettingsScreen({
  projectId,
  section,
  onClose,
}: Closable & { projectId: string | null; section: string | null }) {
  if (projectId === null) return null
  return (
    <DeferredProjectSettingsOverlay
      key={`${projectId}:${section ?? ''}`}
      projectId={projectId}
      initialSection={section ?? undefined}
      onClose={onClose}
    />
  )
}

export function CiRunsScreen({ context, onClose }: Closable & { context: GitHubActionsContext | null }) {
  if (!context) return null
  function pair() {
    onClose()
    usePanelStore.getState().openSettingsSection('remoteServers')
  }
  return (
    <BrowserRemoteConnectionGate allowOffline onPair={pair}>
      <DeferredGitHubActionsView {...context} onClose={onClose} />
    </BrowserRemoteConnectionGate>
  )
}
