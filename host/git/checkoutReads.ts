import type {
  BranchList,
  GitStatusEntry,
  WorktreeInfo,
} from '../../renderer/contracts/records/git/gitStatus.ts'
import { listBranches } from './branches.ts'
import type { HeldAnswers, Question } from './heldAnswers.ts'
import { foldersToLeaveOut } from './ignoredFolders.ts'
import { isWorktreeOfUser } from './ownWorktree.ts'
import { readStatus } from './readStatus.ts'
import { readSourceBranch, type SourceBranch } from './sourceBranches.ts'
import type { WatchedCheckout } from './watchedCheckout.ts'
import { readFollowed } from './worktreeOwner.ts'
import { listWorktrees } from './worktrees.ts'

type StatusOptions = Parameters<typeof readStatus>[1] & Freshness
/**
 * Answers are always cached briefly, and with `mayBeStale` for longer, unless a change is noticed. The host
 * sets it for reads that windows mostly request by themselves.
 */
type Freshness = { mayBeStale?: boolean }

/**
 * How long Git's answers are cached. A window reads everything when it starts, and again after its first `git
 * fetch`. The cache lasts long enough for both.
 */
const LIFETIME_MS = 6_000
const lifetimeOf = ({ mayBeStale = false }: Freshness) => (mayBeStale ? 10 * LIFETIME_MS : LIFETIME_MS)

const aboutFiles = (name: string, freshness: Freshness): Question => ({
  name,
  about: 'files',
  lastsMs: lifetimeOf(freshness),
})

/**
 * Caches what clients and the host read about checkouts. After a change, every window requests everything
 * about the project again, so Git only runs for what may have changed.
 */
export class CheckoutReads {
  readonly #checkoutsAt: (folder: string) => readonly WatchedCheckout[]

  constructor(checkoutsAt: (folder: string) => readonly WatchedCheckout[]) {
    this.#checkoutsAt = checkoutsAt
  }

  async status(folder: string, options: StatusOptions = {}): Promise<GitStatusEntry> {
    const { detail = 'full', signal } = options
    const question = (name: string) => aboutFiles(name, options)
    const answers = await this.#answersAt(folder, [question('full'), question(detail)])
    if (!answers) return readStatus(folder, { detail, signal })
    // If a full status is cached, it also answers a request for a summary.
    const full = answers.find<GitStatusEntry>(question('full'))
    const earlier = this.#checkoutsAt(folder)[0]?.status
    return full ?? answers.read(question(detail), () => readStatus(folder, { detail, earlier }))
  }

  /**
   * Returns the ignored folders, which a new file watcher must leave out. Takes them from the Git status,
   * which is needed at the same time.
   */
  async ignoredFolders(folder: string, answers: HeldAnswers | undefined): Promise<string[]> {
    const ignored = await new Promise<string[] | undefined>((resolve) => {
      const read = () => readStatus(folder, { tellIgnored: resolve })
      const status = answers?.read(aboutFiles('full', {}), read) ?? Promise.resolve()
      // The status may end without reporting the ignored folders, because Git failed or the status came from
      // the cache. `foldersToLeaveOut` asks Git for them then.
      const giveUp = () => resolve(undefined)
      status.then(giveUp, giveUp)
    })
    return foldersToLeaveOut(folder, ignored)
  }

  branches(folder: string, freshness: Freshness = {}): Promise<BranchList> {
    return this.#readShared(folder, 'branches', freshness, () =>
      listBranches(folder, { includeRemote: true }),
    )
  }

  /**
   * The list of worktrees is always cached only briefly, because no file watcher notices when worktrees are
   * added or removed.
   */
  worktrees(folder: string): Promise<WorktreeInfo[]> {
    return this.#readShared(folder, 'worktrees', {}, async () => {
      const found = await listWorktrees(folder)
      const followed = await readFollowed(
        folder,
        found.map(({ branch }) => branch),
      )
      const areOfUser = await Promise.all(found.map(({ root }) => isWorktreeOfUser(root)))
      return found.map(({ root: _whole, ...worktree }, index) => ({
        ...worktree,
        tracking: followed[index],
        isOwn: !areOfUser[index],
      }))
    })
  }

  sourceBranch(folder: string, branch: string, freshness: Freshness = {}): Promise<SourceBranch> {
    return this.#readShared(folder, `source of ${branch}`, freshness, () =>
      readSourceBranch(folder, branch, { readBranches: () => this.branches(folder, freshness) }),
    )
  }

  async #readShared<T>(
    folder: string,
    name: string,
    freshness: Freshness,
    read: () => Promise<T>,
  ): Promise<T> {
    const question = { name, about: 'branches' as const, lastsMs: lifetimeOf(freshness) }
    // The file watchers of worktrees don't notice changed branches, so use the answers that are cached for
    // the project's main checkout.
    const answers = await this.#answersAt(
      folder,
      [question],
      ({ target }) => target.worktreePath === undefined,
    )
    return answers ? answers.read(question, read) : read()
  }

  async #answersAt(
    folder: string,
    questions: readonly Question[],
    isWanted: (checkout: WatchedCheckout) => boolean = () => true,
  ): Promise<HeldAnswers | undefined> {
    const checkout = this.#checkoutsAt(folder).find(isWanted)
    // Git gave these answers while the file watcher was still starting. Wait for the watcher, because only
    // then is it certain whether they are still valid.
    if (questions.some((question) => checkout?.answers?.isPending(question))) await checkout?.begun
    return checkout?.answers
  }
}
