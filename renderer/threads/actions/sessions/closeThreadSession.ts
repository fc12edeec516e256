import { startTransition } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { PutAwayTerms } from '../../../contracts/records/threads/threadCommand.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { forgetRecentRuntimeWireInterest } from '../../../runtime/interests.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { getThread } from '../../../state/selectors/records.ts'
import { ports } from '../../ports.ts'
import { reportCommandFailure } from '../outcomes/reportCommandFailure.ts'
import { confirmStoppingAgents } from '../removal/confirmStoppingAgents.ts'
import { closeThreadSidePanels } from '../panels/closeThreadSidePanels.ts'

/** Ends the thread's agent. If the host refuses, rejects with its error and changes nothing. */
export async function closeThreadSession(
  threadId: string,
  {
    keepSidePanels = false,
    closeThreadPane = false,
    ...terms
  }: { keepSidePanels?: boolean; closeThreadPane?: boolean } & PutAwayTerms = {},
): Promise<void> {
  const { threads, view } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  if (!thread || thread.status === 'inactive') return
  const wasShown = view.kind === 'thread' && view.panes.includes(threadId)
  await callHost('closeThread', { threadId, ...terms })
  forgetRecentRuntimeWireInterest(threadId)
  ports.owningHostAdapter(thread)?.refreshCatalog()
  startTransition(() => {
    const { markThreadExited, closePane } = useAppStore.getState()
    markThreadExited(threadId)
    if (wasShown && !keepSidePanels) closeThreadSidePanels(thread)
    if (wasShown && closeThreadPane) closePane(threadId)
  })
}

export function closeThreadPaneCommand(threadId: string): void {
  const close = (terms: PutAwayTerms) => closeThreadSession(threadId, { closeThreadPane: true, ...terms })
  const thread = getThread(threadId)
  if (thread)
    confirmStoppingAgents([thread], (terms) => ignoreFailure(close(terms).catch(reportCommandFailure)))
}
