import { declaresCapability } from '../../../contracts/records/hosts/hostEnvironment.ts'
import { t } from '../../../frame/text/t.ts'
import { catalogSyncOwnerFor, type CatalogKind } from '../../../runtime/catalogSync/owners.ts'
import type { RemoteHostClient } from '../../../runtime/client/remoteHostClient.ts'
import { ports } from '../../ports.ts'

/**
 * What the sidebar needs to know about a host, and to request from it, when the user moves a project or
 * thread in a list.
 */
export type ThreadOrderFence = {
  readonly fenceKey: string
  /** Whether the host stores the order of projects and threads for all clients. */
  readonly persistsOrder: boolean
  /** Whether threads of different projects can be sorted in one common list. */
  readonly supportsFlatThreadReorder: Promise<boolean>
  readonly flatRefusal: Error
  confirmOrder: (kind: CatalogKind) => void
  recoverOrder: (kind: CatalogKind) => void
}

type WithClient = <Result>(work: (client: RemoteHostClient) => Promise<Result>) => Promise<Result>

/**
 * Whether each host can sort the threads of different projects in one list. A host is asked only once per
 * connection.
 */
const flatReorderAnswers = new Map<string, { generation: unknown; answer: Promise<boolean> }>()

/**
 * Returns what the sidebar needs from a host when the user sorts projects or threads. `generation` identifies
 * the current connection. After a reconnect, the host is asked again what it supports, because another host
 * may answer.
 */
export function makeThreadOrderFence(
  connectionKey: string,
  generation: unknown,
  withClient: WithClient,
): ThreadOrderFence {
  // Whether a move succeeded or not, load the host's own order afterwards, so that the list shows it.
  const repaint = (kind: CatalogKind) => ports.requestCatalogOrderRefresh(connectionKey, kind)
  return {
    fenceKey: connectionKey,
    get persistsOrder() {
      return catalogSyncOwnerFor(connectionKey)?.deps.manualOrderConvergence !== undefined
    },
    get supportsFlatThreadReorder() {
      const known = flatReorderAnswers.get(connectionKey)
      if (known && known.generation === generation) return known.answer
      const answer = withClient((client) => client.environment()).then(
        (host) => declaresCapability(host, 'flatThreadReorder'),
        () => false,
      )
      flatReorderAnswers.set(connectionKey, { generation, answer })
      return answer
    },
    get flatRefusal() {
      return new Error(t("This host can't store an order across projects. Update it to sort threads freely."))
    },
    confirmOrder: repaint,
    recoverOrder: repaint,
  }
}
