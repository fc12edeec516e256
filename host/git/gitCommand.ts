/** What the host knows about a Git command before it starts. */
export type GitCommand = {
  /** For example "commit". */
  name: string
  args: readonly string[]
  /**
   * Whether the user requests the command, or it contacts a remote. It then fails if it needs something from the
   * repository that the user hasn't allowed. All other commands run without it.
   */
  isActing: boolean
  /** Whether the command contacts a remote in every repository, not only in a partial clone. */
  isReaching: boolean
  /** Whether the command runs hooks if the user trusts them. */
  mayRunHooks: boolean
  /** Whether people rely on the command's hooks, for example to check what they commit. */
  needsHooks: boolean
}

/** See `GitOptions` for `isPrivate` and `isOwnSource`. */
export function parseCommand(
  args: readonly string[],
  { isPrivate = false, isOwnSource = false },
): GitCommand {
  const at = args.findIndex((arg, index) => !arg.startsWith('-') && args[index - 1] !== '-c')
  const name = args[at] ?? ''
  return {
    name,
    args,
    isActing: ACTING.has(name) && !isPrivate && !BOOKKEEPING.test(args.slice(at).join(' ')),
    isReaching: REACHING.has(name) && !isOwnSource,
    mayRunHooks: !isReading(args) && !isPrivate && !HOOKLESS.has(name),
    needsHooks: NEEDING_HOOKS.has(name),
  }
}

/** Matches commands that don't change a repository. */
const READING =
  /^(--literal-pathspecs )?(-c \S+ )?(cherry|diff|diff-files|diff-index|diff-tree|ls-files|ls-tree|for-each-ref|rev-parse|rev-list|show-ref|symbolic-ref|merge-base|cat-file|log|status|stash list|worktree list|config( --\S+)* --get(-all|-regexp)?)( |$)/

export const isReading = (args: readonly string[]) => READING.test(args.slice(0, 5).join(' '))

const words = (text: string) => new Set(text.split(' '))
const ACTING = words(
  'add am apply checkout checkout-index cherry-pick clone commit fetch ls-remote merge merge-tree pull push read-tree rebase reset restore revert stash submodule switch worktree',
)
/** Subcommands of the commands in `ACTING` that don't write any files. */
const BOOKKEEPING = /^(stash (list|show|store|drop)|worktree (list|prune|remove|repair|lock|unlock))\b/
const REACHING = words('fetch ls-remote pull push submodule')
/**
 * Commands that run without hooks. Those would only learn of changes to an index or to the host's own references,
 * and could refuse these. Fetches are included because clients start them automatically.
 */
const HOOKLESS = words(
  'add apply checkout-index commit-tree fetch hash-object ls-remote merge-tree mktree read-tree update-index update-ref write-tree',
)
const NEEDING_HOOKS = words('am cherry-pick commit merge pull push rebase revert')
