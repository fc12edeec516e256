import type { FirstMessage } from '../../renderer/contracts/records/threads/threadCommand.ts'

/**
 * The worktree that is being created for a thread. Each step is stored, because
 * the host may be killed between any two.
 */
export type NewPlace = NonNullable<FirstMessage['newWorktree']> & {
  /**
   * The host has begun to create the worktree. If it was stopped before the end, the next attempt first
   * removes the incomplete worktree or branch.
   */
  isBegun?: true | undefined
  /** Where the worktree was created. The user's uncommitted changes may not have been moved there yet. */
  path?: string
  /**
   * Set if the thread moves from the project's folder to this worktree. If the worktree can't be created, the
   * thread stays in the project's folder.
   */
  isMove?: true
}

/** The result once the thread has its worktree. The setup script may still have to run. */
export type PlaceTaken = {
  /** False if the user's uncommitted changes should have been moved to the worktree, but couldn't. */
  changesTransferred?: boolean
  /** Submodules whose changes weren't moved, since a new worktree has no submodules checked out. */
  submodulesLeft?: string[]
}

export type WorktreeMove = Omit<NonNullable<FirstMessage['newWorktree']>, 'createBranch'> & { branch: string }
