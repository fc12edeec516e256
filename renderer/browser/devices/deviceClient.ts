import { t } from '../../frame/text/t.ts'
import { hostAdapterForThreadId } from '../../remote/adapters/hostAdapterFor.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'

/**
 * Runs an operation on the host of a thread, to which the thread's devices are connected. `hostThreadId` is
 * the thread's id on that host.
 */
export async function withThreadDeviceClient<Result>(
  threadId: string,
  operation: (client: RemoteHostClient, hostThreadId: string) => Promise<Result>,
): Promise<Result> {
  const host = hostAdapterForThreadId(threadId)
  if (!host) throw new Error(t("This thread's machine can't be reached."))
  return host.withClient((client) => operation(client, host.hostId))
}
