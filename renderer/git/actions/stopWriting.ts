import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { orAborted } from '../../runtime/client/abort.ts'
import { NothingWritten } from '../agents/commitGen.ts'
import type { ReviewTarget } from '../reviewTarget.ts'
import { patchPanel } from './runPanelAction.ts'

/** How long an agent may write before the panel offers to stop it. */
const PATIENCE_MS = 10_000

/** Thrown when the user stops an agent that is writing a text. Not a failure. */
export class WritingStopped extends Error {
  override name = 'WritingStopped'
}

/** Asks the host for a text. The request must contain the id, so that the host can end its agent. */
type AskWriter = <Text>(ask: (requestId: string) => Promise<Text>) => Promise<Text>

/**
 * The agents that are currently writing a text, keyed by checkout. Each checkout is locked meanwhile, so it
 * has at most one.
 */
const writing = new Map<string, AbortController>()

/**
 * Waits for the text that an agent writes, but rejects as soon as the user stops the agent. A late answer is
 * ignored.
 */
export async function untilStopped<Result>(
  review: ReviewTarget,
  write: (askWriter: AskWriter) => Promise<Result>,
): Promise<Result> {
  const { storeKey, projectLocation } = review
  const controller = new AbortController()
  const { signal } = controller
  const askWriter: AskWriter = async (ask) => {
    signal.throwIfAborted() // Don't start the next agent.
    const requestId = crypto.randomUUID()
    const cancel = () => ignoreFailure(callHost('cancelWriting', { projectLocation, requestId }))
    signal.addEventListener('abort', cancel)
    return ask(requestId).finally(() => signal.removeEventListener('abort', cancel))
  }
  writing.set(storeKey, controller)
  const patience = setTimeout(() => patchPanel(review, { offersToStop: true }), PATIENCE_MS)
  try {
    return await orAborted(write(askWriter), signal)
  } finally {
    clearTimeout(patience)
    patchPanel(review, { offersToStop: false })
    writing.delete(storeKey)
  }
}

/** Shows why no text was written, unless the user has stopped the agent. `title` says what is missing. */
export function showWritingFailure(error: unknown, title: string): void {
  if (error instanceof WritingStopped) return
  showFailure(error, error instanceof NothingWritten ? { title } : {})
}

export const stopWriting = ({ storeKey }: ReviewTarget): void =>
  writing.get(storeKey)?.abort(new WritingStopped())
