import type { HostContext } from '../../hostContext.ts'
import { procedure, type Procedure } from '../../http/procedure.ts'
import { readTranscript, transcriptEvents } from './agentTranscript.ts'
import { readWorkflowRun, transcriptPath } from './workflowRuns.ts'

/** What agents that work by a script are doing, read from what their leader writes down. */
export function createWorkflowProcedures(
  { catalog }: HostContext,
  isLive: (threadId: string) => boolean,
): Procedure[] {
  function livesSince(sessionId: string): number | undefined {
    const thread = catalog.threads().find(({ sessionRef }) => sessionRef?.providerSessionId === sessionId)
    return thread && isLive(thread.id) ? Date.parse(thread.sessionRef!.discoveredAt) : undefined
  }
  return [
    procedure('workflowGetRun', async ({ manifestPath }) => ({
      run: await readWorkflowRun(manifestPath, livesSince),
    })),
    procedure('workflowAgentChat', async ({ threadId, transcriptDir, agentId }) => ({
      events: transcriptEvents(threadId, await readTranscript(transcriptPath(transcriptDir, agentId))),
    })),
  ]
}
