import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { hostAdapterFor, isSameHostConnection } from '../../remote/adapters/hostAdapterFor.ts'
import type { HostAdapter } from '../../remote/adapters/types.ts'
import type { CatalogKind } from '../../runtime/catalogSync/owners.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getThread, projectsById } from '../../state/selectors/records.ts'
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import type { ReorderTarget } from './reorderTargets.ts'

/*
 * These functions show a row at its new position immediately, then send the change to its host. Afterwards
 * the host's order is always loaded again. Both functions return whether the row has moved in this window.
 */

export function reorderProjectOnHost(projectId: string, { targetId, placement }: ReorderTarget): boolean {
  const { projects, reorderProjects } = useAppStore.getState()
  const host = hostAdapterFor(projectsById(projects).get(projectId) ?? { id: projectId })
  const targetProjectId = host?.hostProjectId(targetId)
  if (host && !targetProjectId) return refuseOtherHost()
  reorderProjects(projectId, targetId, placement)
  if (host?.catalogOrder.persistsOrder && targetProjectId) {
    void runCatalogReorder(host, 'projects', () =>
      host.runProjectCommand({ kind: 'reorder', projectId: host.hostId, targetProjectId, placement }),
    )
  }
  return true
}

export async function reorderThreadOnHost(
  threadId: string,
  { targetId, placement }: ReorderTarget,
  scope: 'project' | 'catalog',
): Promise<boolean> {
  const { reorderThreads, reorderThreadsAcrossProjects } = useAppStore.getState()
  const paint = () => {
    ;(scope === 'project' ? reorderThreads : reorderThreadsAcrossProjects)(threadId, targetId, placement)
    return true
  }
  const thread = getThread(threadId)
  const host = hostAdapterFor(thread)
  if (!thread || !host) return paint()
  const targetThreadId = host.hostThreadId(targetId)
  if (!targetThreadId) return refuseOtherHost()
  const projectId = host.hostProjectId(thread.projectId)
  if (!projectId) return paint()
  const { catalogOrder } = host
  const move = { threadId: host.hostId, projectId, targetThreadId, placement }

  if (scope === 'project') {
    if (getThread(targetId)?.projectId !== thread.projectId || !catalogOrder.persistsOrder) return paint()
    const send = () => host.sendThreadCommand({ kind: 'reorder', ...move, threadIds: [host.hostId] })
    void runCatalogReorder(host, 'threads', send, host.pinThread(threadId))
    return paint()
  }

  const unpin = host.pinThread(threadId)
  const isAllowed = catalogOrder.persistsOrder && (await catalogOrder.supportsFlatThreadReorder)
  const isStillTrue =
    host.isCurrent() &&
    getThread(threadId)?.projectId === thread.projectId &&
    [threadId, targetId].every((id) => isSameHostConnection(host, hostAdapterFor(getThread(id))))
  if (!isAllowed || !isStillTrue) {
    unpin()
    if (!isAllowed) reportCommandFailure(catalogOrder.flatRefusal)
    return false
  }
  const send = () => host.sendThreadCommand({ kind: 'reorder-flat', ...move })
  void runCatalogReorder(host, 'threads', send, unpin)
  return paint()
}

async function runCatalogReorder(
  { catalogOrder }: HostAdapter,
  list: CatalogKind,
  send: () => Promise<unknown>,
  unpin?: () => void,
): Promise<void> {
  try {
    await send()
    catalogOrder.confirmOrder(list)
  } catch (error) {
    catalogOrder.recoverOrder(list)
    reportCommandFailure(error)
  } finally {
    unpin?.()
  }
}

function refuseOtherHost(): false {
  toast.info(t('Each machine has its own order. Drop it next to an item from the same machine.'))
  return false
}
