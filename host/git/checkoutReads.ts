import type {
  BranchList,
  GitStatusEntry,
  WorktreeInfo,
} from '../../renderer/contracts/records/git/gitStatus.ts'
import { listBranches } from './branches.ts'
import type { HeldAnswers, Question } from './heldAnswers.ts'
import { foldersToLeaveOut } from './ignoredFolders.ts'
import { readStatus } from './readStatus.ts'
import { readSourceBranch, type SourceBranch } from './sourceBranches.ts'
import type { WatchedCheckout } from './watchedCheckout.ts'
import { readFollowed } from './worktreeOwner.ts'
import { listWorktrees } from './worktrees.ts'

type StatusOptions = Parameters<typeof readStatus>[1] & Patience
/** For what windows ask on their own clock, whenever something has changed somewhere in a project. */
type Patience = { isPatient?: boolean }

/** Long enough for the start of a window, which reads all anew after its first fetch. */
const LIFETIME_MS = 6_000
const lifetimeOf = ({ isPatient = false }: Patience) => (isPatient ? 10 * LIFETIME_MS : LIFETIME_MS)

const aboutFiles = (name: string, patience: Patience): Question => ({
  name,
  about: 'files',
  lastsMs: lifetimeOf(patience),
})

/**
 * What clients and the host's own watches read of checkouts. After a change every window asks for all of the project,
 * mostly for what was just read, so git is asked only for what may have changed since.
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
    // Who asks for a summary is content with more.
    const full = answers.find<GitStatusEntry>(question('full'))
    const earlier = this.#checkoutsAt(folder)[0]?.status
    return full ?? answers.read(question(detail), () => readStatus(folder, { detail, earlier }))
  }

  /**
   * The folders that git ignores, for a watch that begins. It gets them with the status that everybody wants to know then.
   */
  async ignoredFolders(folder: string, answers: HeldAnswers | undefined): Promise<string[]> {
    const ignored = await new Promise<string[] | undefined>((resolve) => {
      const read = () => readStatus(folder, { tellIgnored: resolve })
      const status = answers?.read(aboutFiles('full', {}), read) ?? Promise.resolve()
      // There may be no repository, and git may fail.
      const giveUp = () => resolve(undefined)
      status.then(giveUp, giveUp)
    })
    return foldersToLeaveOut(folder, ignored)
  }

  branches(folder: string, patience: Patience = {}): Promise<BranchList> {
    return this.#readShared(folder, 'branches', patience, () => listBranches(folder, { includeRemote: true }))
  }

  /** Never patient: no watch sees worktrees come and go. */
  worktrees(folder: string): Promise<WorktreeInfo[]> {
    return this.#readShared(folder, 'worktrees', {}, async () => {
      const found = await listWorktrees(folder)
      const followed = await readFollowed(
        folder,
        found.map(({ branch }) => branch),
      )
      return found.map(({ root: _whole, ...worktree }, index) => ({ ...worktree, tracking: followed[index] }))
    })
  }

  sourceBranch(folder: string, branch: string, patience: Patience = {}): Promise<SourceBranch> {
    return this.#readShared(folder, `source of ${branch}`, patience, () =>
      readSourceBranch(folder, branch, { readBranches: () => this.branches(folder, patience) }),
    )
  }

  async #readShared<T>(folder: string, name: string, patience: Patience, read: () => Promise<T>): Promise<T> {
    const question = { name, about: 'branches' as const, lastsMs: lifetimeOf(patience) }
    // Worktrees have no watch over the branches.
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
    // What was read while the watch began will mostly do, but only the complete one knows.
    if (questions.some((question) => checkout?.answers?.isPending(question))) await checkout?.begun
    return checkout?.answers
  }
}
