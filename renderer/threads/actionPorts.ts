import type { Project } from '../contracts/records/projects/project.ts'
import type { PromptSegment } from '../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../contracts/records/threads/thread.ts'
import type { DraftSelection } from '../contracts/records/threads/threadConfig.ts'
import type {
  CatalogEdit,
  CatalogRowKind,
  HostConnectionAdapter,
  OwnedRecord,
} from './hostConnectionAdapter.ts'

/*
 * What the actions on threads need of higher folders. They are part of `ports.ts` and filled with it. An action does
 * without what nobody has filled.
 */

export interface ActionPorts {
  /* Hosts that own threads and projects. Rows without one belong to this window. */

  owningHostAdapter: (record: OwnedRecord) => HostConnectionAdapter | undefined
  /** Whether rows of a host are being applied right now: what follows from them must not be sent back. */
  isHostOriginatedApplication: () => boolean
  /**
   * Writes after earlier edits of the same row, and takes back what the host refuses; then it rejects. An edit whose
   * outcome nobody knows stays until the host's row tells.
   */
  commitOptimisticCatalogEdit: <Kind extends CatalogRowKind>(edit: CatalogEdit<Kind>) => Promise<unknown>
  /** Hides the threads, writes once, and brings them back when the host refuses; then it rejects. */
  archiveThreadsOptimistically: (
    threadIds: readonly string[],
    write: () => Promise<unknown>,
  ) => Promise<unknown>
  /** These two report their own failures. False when no host wants to know. */
  setProjectDraftConfigOnHost: (projectId: string, config: DraftSelection) => boolean
  setThreadWorkspaceOnHost: (threadId: string, workspaceId: string | undefined) => boolean
  isProjectHostOffline: (project: Project) => boolean
  /** The thread is gone for good, and with it how its visuals were left. */
  forgetThreadVisuals: (thread: OwnedRecord) => void

  /* Drafts. */

  settleClientSubmission: (
    submissionId: string | undefined,
    state: 'accepted' | 'uncertain' | 'failed',
  ) => Promise<unknown>
  /** Uploads what the browser keeps for the prompt, and answers the segments with the host's paths. */
  stageSubmissionAttachments: (
    thread: Thread,
    segments: PromptSegment[],
    hostThreadId: string,
  ) => Promise<PromptSegment[]>

  /* Agents. */

  /* Sidebar and workspaces. */

  activeWorkspaceId: () => string | undefined
  setActiveWorkspaceId: (workspaceId: string) => void
}

export const absentActionPorts: ActionPorts = {
  owningHostAdapter: () => undefined,
  isHostOriginatedApplication: () => false,
  commitOptimisticCatalogEdit: async ({ row, apply, write, restore }) => {
    apply()
    try {
      await write()
    } catch (error) {
      restore(row)
      throw error
    }
  },
  archiveThreadsOptimistically: (_threadIds, write) => write(),
  setProjectDraftConfigOnHost: () => false,
  setThreadWorkspaceOnHost: () => false,
  isProjectHostOffline: () => false,
  forgetThreadVisuals: () => undefined,
  settleClientSubmission: async () => undefined,
  stageSubmissionAttachments: async (_thread, segments) => segments,
  activeWorkspaceId: () => undefined,
  setActiveWorkspaceId: () => undefined,
}
