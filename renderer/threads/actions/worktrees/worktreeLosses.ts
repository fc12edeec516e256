import { t } from '../../../frame/text/t.ts'

/**
 * What the user hears before worktrees go. A host keeps a branch with such commits when it was pushed, or made without
 * Quorvane, and no client can tell beforehand.
 */
export const worktreeLosses = () =>
  t(
    "Uncommitted changes there are lost, and commits that weren't merged or pushed may be too. This can't be undone.",
  )
