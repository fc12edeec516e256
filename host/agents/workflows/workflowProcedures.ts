/*
 * Serves workflow runs and the chats of their agents to clients. Both handlers pass the path
 * through requireClaudesFile with the caller's session before any record is read, so a refused
 * path throws first.
 */
import type { HostContext } from '../../hostContext.ts'
import { procedure, type Procedure } from '../../http/procedure.ts'
import { requireClaudesFile } from './claudesFiles.ts'
import { readTranscript, transcriptEvents } from './agentTranscript.ts'
import { readWorkflowRun, transcriptPath } from './workflowRuns.ts'

/** Procedures that show the workflows of Claude and their agents, from Claude's own records. */
export function createWorkflowProcedures(
  host: HostContext,
  isLive: (threadId: string) => boolean,
): Procedure[] {
  function livesSince(sessionId: string): number | undefined {
    const thread = host.catalog
      .threads()
      .find(({ sessionRef }) => sessionRef?.providerSessionId === sessionId)
    // An unknown or ended session gives undefined, which makes readWorkflowRun report a run
    // without a manifest as cancelled.
    return thread && isLive(thread.id) ? Date.parse(thread.sessionRef!.discoveredAt) : undefined
  }
  return [
    procedure('workflowGetRun', async ({ manifestPath }, { session }) => ({
      run: await readWorkflowRun(await requireClaudesFile(host, session, manifestPath), livesSince),
    })),
    procedure('workflowAgentChat', async ({ threadId, transcriptDir, agentId }, { session }) => {
      // transcriptPath checks the shape of the folder and id, then requireClaudesFile checks where
      // the path leads.
      const file = await requireClaudesFile(host, session, transcriptPath(transcriptDir, agentId))
      return { events: transcriptEvents(threadId, await readTranscript(file)) }
    }),
  ]
}
