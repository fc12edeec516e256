import type { PresentationMode, ThreadConfig } from '../../contracts/records/threadConfig.ts'

/** A change of a thread's configuration that its host doesn't have yet. */
export type PendingThreadConfig = {
  /** The thread as it was when the change was made; another agent or host makes the entry void. */
  owner: {
    agentKind: string
    agentInstanceId?: string
    presentationMode?: PresentationMode
    remoteServerId?: string
  }
  config: ThreadConfig
  /** Changed, and neither on their way to the host nor given up. */
  keys: string[]
  /** Tells whether a key was changed again after it was sent. */
  revisions: Record<string, number>
  /** Ids of submissions on their way. */
  submissions: number[]
}

export type ThreadConfigSubmission = PendingThreadConfig & { id: number }
