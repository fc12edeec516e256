import type { Project } from '../../../../contracts/records/projects/project.ts'
import { DEFAULT_TERMINAL_SIZE } from '../../../../contracts/wire/names.ts'
import { translateErrorMessage } from '../../../../frame/text/describeError.ts'
import { useAppStore } from '../../../../state/app/store.ts'
import { getThread } from '../../../../state/selectors/records.ts'
import { resolveWorktreeLocation } from '../../../../threads/actions/input/locateThread.ts'
import { launchThread } from '../../../../threads/actions/launch/launchThread.ts'
import { reportThreadLaunchError } from '../../../../threads/actions/launch/reportThreadLaunchError.ts'
import { isOutcomeUncertainError } from '../../../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { ports } from '../../../../threads/ports.ts'
import type { PrAskAgent } from './choosePrAskAgent.ts'

export class PrAskLaunchError extends Error {
  override name = 'PrAskLaunchError'
  /** Whether the agent may have started despite the error. */
  readonly uncertain: boolean

  constructor(cause: unknown) {
    super(translateErrorMessage(cause), { cause })
    this.uncertain = isOutcomeUncertainError(cause)
  }
}

type Launch = {
  project: Project
  agent: PrAskAgent
  title: string
  prompt: string
  worktreePath: string | undefined
  /** The thread of an earlier attempt. */
  threadId: string | undefined
  /** Called with the thread's id before the thread is created, so that a retry can use the same thread. */
  reserve: (threadId: string) => void
}

/** Starts a normal thread, but doesn't open it in the main view. */
export async function launchPrAskThread(launch: Launch): Promise<void> {
  const { project, agent, title, prompt, worktreePath } = launch
  const earlier = launch.threadId === undefined ? undefined : getThread(launch.threadId)
  const hostId = crypto.randomUUID()
  const row = ports.owningHostAdapter(project)?.projectThreadRow(hostId) ?? { threadId: hostId }
  launch.reserve(earlier?.id ?? row.threadId)
  const thread =
    earlier ??
    useAppStore.getState().createThread({
      ...row,
      ...agent,
      projectId: project.id,
      prompt,
      title,
      presentationMode: 'gui',
      focus: false,
      worktreePath,
    })
  try {
    await launchThread({
      thread,
      projectLocation: resolveWorktreeLocation(project.location, thread.worktreePath),
      prompt,
      userMessageItemId: earlier && shownMessageId(earlier.id),
      initialSize: DEFAULT_TERMINAL_SIZE,
    })
  } catch (error) {
    if (!isOutcomeUncertainError(error) && getThread(thread.id)) reportThreadLaunchError(thread.id, error)
    throw new PrAskLaunchError(error)
  }
}

/**
 * Returns the id of the question from an earlier attempt, so that a retry doesn't show the question twice.
 */
function shownMessageId(threadId: string): string | undefined {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  const items = runtimeItemsByIdByThread[threadId] ?? {}
  return runtimeItemIdsByThread[threadId]?.findLast((id) => items[id]?.type === 'user_message')
}
