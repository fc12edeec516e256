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

const launchMetadataAnswers = new Map<string, Promise<boolean>>()

/** Whether the host takes a thread's workspace, parent and the like together with its start. Asked once a session. */
export async function hostSupportsThreadLaunchMetadata(host: HostConnectionAdapter): Promise<boolean> {
  let answer = launchMetadataAnswers.get(host.sessionKey)
  if (!answer) {
    answer = host
      .withClient((client) => client.environment())
      .then(
        (environment) => declaresCapability(environment, 'threadLaunchMetadata'),
        () => false,
      )
    launchMetadataAnswers.set(host.sessionKey, answer)
  }
  return (await answer) && host.isCurrent()
}
