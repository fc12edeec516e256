import { isBrowserHost, isCompactBrowserClient } from '../runtime/clientRuntime.ts'
import { fillRuntimePorts } from '../runtime/ports.ts'
import { fillHydrationPorts } from '../state/hydration/ports.ts'
import { fillStatePorts } from '../state/ports.ts'
import { fillThreadPorts } from '../threads/ports.ts'
import { hostAdapterFor } from './adapters/hostAdapterFor.ts'
import { browserFiles } from './browserClient/files.ts'
import { isHostOriginatedApplication } from './catalog/hostOriginated.ts'
import { setProjectDraftConfigOnHost, setThreadWorkspaceOnHost } from './catalog/intents.ts'
import { isManagedRootHost } from './catalog/managedHost.ts'
import { environmentSessions } from './clients/environmentClients.ts'
import { environmentSessionFor } from './environments/sessions.ts'
import { commitOptimisticCatalogEdit } from './catalog/optimisticEdits.ts'
import { archiveThreadsOptimistically } from './catalog/optimisticRemovals.ts'
import { overlayOptimisticPatch } from './catalog/patches.ts'
import { remoteThreadPorts } from './history/remoteThreadPorts.ts'
import {
  currentWorkspaceId,
  setActiveWorkspaceId,
  useActiveWorkspaceId,
  useBoundWorkspaceId,
} from './rows/activeWorkspace.ts'
import { ensureDefaultWorkspaces } from './rows/ensureDefaultWorkspaces.ts'
import { forgetThreadVisuals } from './rows/forgetRows.ts'
import { preserveActiveTurnStart } from './rows/mergeIncomingThreadRow.ts'
import { isProjectHostOffline } from './servers/availability.ts'
import { remoteRouteHost } from './servers/routeHost.ts'

/** Hands lower folders what they need to know of hosts and their rows. */
export function fillRemotePorts(): void {
  environmentSessions.sessionFor = environmentSessionFor
  fillRuntimePorts({
    routeHost: remoteRouteHost,
    hostAdapterOfRecord: hostAdapterFor,
    // In a browser, the window's own answer also tells the stores.
    ...(isBrowserHost() && { browserFiles, answersItself: (name) => name === 'refreshAgentStatuses' }),
  })
  fillStatePorts({
    isWorkspaceBoundClient: isCompactBrowserClient,
    useBoundWorkspaceId,
    useActiveWorkspaceId,
  })
  fillHydrationPorts({
    ensureDefaultWorkspaces,
    isManagedRootHost,
  })
  fillThreadPorts({
    ...remoteThreadPorts,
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
    activeWorkspaceId: currentWorkspaceId,
    setActiveWorkspaceId,
  })
}
