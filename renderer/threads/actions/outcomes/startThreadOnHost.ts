import { declaresCapability } from '../../../contracts/records/hosts/hostEnvironment.ts'
import { DEFAULT_TERMINAL_SIZE } from '../../../contracts/wire/names.ts'
import type {
  CommandOptions,
  StartNewThreadRequest,
  StartThreadRequest,
} from '../../../runtime/client/threads.ts'
import type { HostConnectionAdapter } from '../../hostConnectionAdapter.ts'

/** The first start of a thread. With a location the host has the thread's row already, without one it makes it. */
export type HostThreadStart = StartNewThreadRequest & Pick<Partial<StartThreadRequest>, 'projectLocation'>

/** The same command id again is answered like the first one, and starts nothing. */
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

/** Asked once a session. A host that doesn't answer counts as an old one. */
async function hostDeclares(host: HostConnectionAdapter, capability: string): Promise<boolean> {
  let answer = environments.get(host.sessionKey)
  if (!answer) {
    const asked = host.withClient<Environment>((client) => client.environment())
    answer = asked.catch(() => ({ capabilities: {} }))
    environments.set(host.sessionKey, answer)
  }
  return declaresCapability(await answer, capability) && host.isCurrent()
}

/** Whether the host takes a thread's workspace, parent and the like together with its start. */
export const hostSupportsThreadLaunchMetadata = (host: HostConnectionAdapter) =>
  hostDeclares(host, 'threadLaunchMetadata')

/** Whether the host starts a new thread by itself, once it has the first message. */
export const hostTakesFirstMessages = (host: HostConnectionAdapter) => hostDeclares(host, 'firstMessages')
