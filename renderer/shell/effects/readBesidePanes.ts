import { createHolders } from '../../state/app/holders.ts'
import { acknowledgeSeenThreads } from './acknowledgeSeenThreads.ts'

const shown = createHolders()

export const isReadBesidePanes = shown.has

/** For a thread that the user reads where no pane shows it: nobody needs to be told of its answers. The result ends that. */
export function readBesidePanes(threadId: string): () => void {
  const stops = [shown.hold(threadId), acknowledgeSeenThreads(threadId, () => true)]
  return () => stops.forEach((stop) => stop())
}
