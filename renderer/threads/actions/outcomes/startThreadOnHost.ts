import { declaresCapability } from '../../../contracts/records/hosts/hostEnvironment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { DEFAULT_TERMINAL_SIZE } from '../../../contracts/wire/names.ts'
import type {
  CommandOptions,
  StartNewThreadRequest,
  StartThreadRequest,
} from '../../../runtime/client/threads.ts'
import { isTransientHostError, RemoteRequestError } from '../../../runtime/client/errors.ts'
import type { HostConnectionAdapter } from '../../hostConnectionAdapter.ts'
import { ports } from '../../ports.ts'

/**
 * The request that starts a thread for the first time. If `projectLocation` is set, the host has already
 * stored the thread. Otherwise, the host creates the thread first.
 */
export type HostThreadStart = StartNewThreadRequest & Pick<Partial<StartThreadRequest>, 'projectLocation'>

/** Idempotent for the same command id. */
export function startThreadOnHost(
  host: HostConnectionAdapter,
  request: HostThreadStart,
  options: CommandOptions = {},
): Promise<{ threadId: string }> {
  const { threadId = crypto.randomUUID(), projectLocation } = request
  return host.withClient((client) => {
    if (!projectLocation) return client.startNewThread({ ...request, threadId }, options)
    const { agentKind, agentInstanceId, config, prompt, segments } = request
    const { presentationMode, userMessageItemId, clientContext } = request
    return client.startThread(
      {
        threadId,
        projectLocation,
        agentKind,
        agentInstanceId,
        config,
        prompt,
        segments,
        presentationMode,
        userMessageItemId,
        clientContext,
        initialSize: request.initialSize ?? DEFAULT_TERMINAL_SIZE,
      },
      options,
    )
  })
}

type Environment = Parameters<typeof declaresCapability>[0]
const environments = new Map<string, Promise<Environment>>()

/**
 * Whether the host has a capability. Asks only once per session. Rejects if the host doesn't answer, because
 * a host that is mistaken for an older one would get a new thread without its first message.
 */
async function hostDeclares({ sessionKey, withClient }: HostConnectionAdapter, capability: string) {
  let answer = environments.get(sessionKey)
  if (!answer) {
    answer = withClient<Environment>((client) => client.environment()).catch((error: unknown) => {
      if (error instanceof RemoteRequestError && !isTransientHostError(error)) return { capabilities: {} }
      environments.delete(sessionKey)
      throw error
    })
    environments.set(sessionKey, answer)
  }
  return declaresCapability(await answer, capability)
}

/** Whether the host accepts a thread's workspace, parent and similar fields together with its start. */
export const hostSupportsThreadLaunchMetadata = (host: HostConnectionAdapter) =>
  hostDeclares(host, 'threadLaunchMetadata')

/** Whether the host accepts changed permissions between messages. */
export const hostTakesPermissions = (host: HostConnectionAdapter) => hostDeclares(host, 'threadPermissions')

/**
 * Whether the thread's host accepts a message together with the answer to an open request. Older hosts need
 * two calls.
 */
export async function hostTakesAnswers(thread: Thread): Promise<boolean> {
  const host = ports.owningHostAdapter(thread)
  return host !== undefined && hostDeclares(host, 'answeringMessages').catch(() => false)
}

/** Whether the host starts a new thread itself once it has the first message. */
export const hostTakesFirstMessages = (host: HostConnectionAdapter) => hostDeclares(host, 'firstMessages')
