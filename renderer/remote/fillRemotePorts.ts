import { fillFramePorts } from '../frame/ports.ts'
import { isCompactBrowserClient } from '../runtime/clientRuntime.ts'
import { fillRuntimePorts } from '../runtime/ports.ts'
import { fillHydrationPorts } from '../state/hydration/ports.ts'
import { fillStatePorts } from '../state/ports.ts'
import { fillThreadPorts } from '../threads/ports.ts'
import { hostAdapterFor } from './adapters/hostAdapterFor.ts'
import { isHostOriginatedApplication } from './catalog/hostOriginated.ts'
import { setProjectDraftConfigOnHost, setThreadWorkspaceOnHost } from './catalog/intents.ts'
import { isManagedRootHost } from './catalog/managedHost.ts'
import { commitOptimisticCatalogEdit } from './catalog/optimisticEdits.ts'
import { archiveThreadsOptimistically } from './catalog/optimisticRemovals.ts'
import { overlayOptimisticPatch } from './catalog/patches.ts'
import {
  currentWorkspaceId,
  setActiveWorkspaceId,
  useActiveWorkspaceId,
  useBoundWorkspaceId,
} from './rows/activeWorkspace.ts'
import { forgetThreadVisuals } from './rows/forgetRows.ts'
import { preserveActiveTurnStart } from './rows/mergeIncomingThreadRow.ts'
import { isProjectHostOffline } from './servers/availability.ts'
import { hostAgentStatusLists, useHostAgentDetecting, useHostAgentStatuses } from './servers/hostAgents.ts'
import { useExperimentsStore } from './small/useExperimentsStore.ts'

/** Hands lower folders what they need to know of hosts and their rows. */
export function fillRemotePorts(): void {
  fillRuntimePorts({ hostAdapterOfRecord: hostAdapterFor })
  fillFramePorts({ hostOfThread: hostAdapterFor })
  fillStatePorts({
    isWorkspaceBoundClient: isCompactBrowserClient,
    useBoundWorkspaceId,
    useActiveWorkspaceId,
    useHostAgentStatuses,
    useHostAgentDetecting,
  })
  fillHydrationPorts({
    isManagedRootHost,
    listExperiments: () => Object.values(useExperimentsStore.getState().experiments),
  })
  fillThreadPorts({
    owningHostAdapter: hostAdapterFor,
    hostSessionOf: hostAdapterFor,
    isHostOriginatedApplication,
    commitOptimisticCatalogEdit,
    archiveThreadsOptimistically,
    overlayOptimisticPatch,
    preserveActiveTurnStart,
    setProjectDraftConfigOnHost,
    setThreadWorkspaceOnHost,
    isProjectHostOffline,
    forgetThreadVisuals,
    getHostAgentStatusLists: hostAgentStatusLists,
    activeWorkspaceId: currentWorkspaceId,
    setActiveWorkspaceId,
  })
}
