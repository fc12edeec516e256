import { t } from '../../../frame/text/t.ts'

/** What the user hears before worktrees go. */
export const worktreeLosses = () =>
  t(
    "Uncommitted changes there are lost, which can't be undone. A branch stays if its commits are nowhere else.",
  )
