import type { FirstMessage } from '../../renderer/contracts/records/threads/threadCommand.ts'

/** The worktree that a new thread is to have. Each step is noted, as the host may be killed between any two. */
export type NewPlace = NonNullable<FirstMessage['newWorktree']> & {
  /** Whatever stands on the branch was left by an attempt that was cut off. */
  isBegun?: true | undefined
  /** It is there, perhaps without the changes that go along. */
  path?: string
  /** The thread worked in the project's folder before, and goes on there if this can't be made. */
  isMove?: true
}

/** Told once the thread has its place, which the set-up may still have to make ready. */
export type PlaceTaken = {
  /** False when uncommitted changes were to come along and didn't. */
  changesTransferred?: boolean
  /** Their changes don't come along: a new worktree has nothing of them. */
  submodulesLeft?: string[]
}

export type WorktreeMove = Omit<NonNullable<FirstMessage['newWorktree']>, 'createBranch'> & { branch: string }
