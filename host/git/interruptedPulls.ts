import type { HostEventOf } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import type { HostContext } from '../hostContext.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'
import { inCheckoutQueue } from './checkoutQueue.ts'
import { git } from './git.ts'
import { currentBranch } from './readHead.ts'
import { findNewStash, listStashes } from './stashList.ts'
import { keptIn, unstashChanges } from './unstash.ts'

/*
 * While a pull is running, the user's changes may be in the stash. If the host is killed
 * then, its next run restores them.
 */

/** Why stashed changes couldn't be restored after a pull, and which ones. */
type Kept = Pick<HostEventOf<'stash-kept'>, 'reapplyConflicting' | 'keptStash' | 'leftInStash'>
type Note = {
  branch: string
  stashesBefore?: string[]
  stashBefore?: string
  /**
   * Set if the host couldn't restore the changes after a crash. Stays in the note until a window has
   * connected and the user was notified.
   */
  kept?: Kept
}

const NAME = 'pullsWithStash'

/**
 * Runs a pull or merge. Until it has finished, a note in the store says that local changes may be in the
 * stash, so that the host can restore them after a crash.
 */
export async function withPullNoted<T>(
  store: Store,
  folder: string,
  { preserveLocalChanges }: { preserveLocalChanges?: boolean | undefined },
  pull: () => Promise<T>,
): Promise<T> {
  if (!preserveLocalChanges) return pull()
  const [branch, stashesBefore] = [await currentBranch(folder), await listStashes(folder)]
  writeNote(store, folder, { branch, stashesBefore })
  try {
    return await pull()
  } finally {
    writeNote(store, folder, undefined)
  }
}

/**
 * Restores changes from interrupted pulls. Once a window connects, notifies it of changes
 * that are still in the stash.
 */
export async function recoverInterruptedPulls(
  { store, events, log }: HostContext,
  firstWindow: Promise<void>,
): Promise<void> {
  const recoveries = Object.entries(readNotes(store)).map(([folder, note]) =>
    inCheckoutQueue(folder, async () => {
      const kept = await bringChangesBack(folder, note).catch((): Kept => ({}))
      writeNote(store, folder, kept && { ...note, kept })
      if (!kept) return
      log('git', `A pull in ${folder} was interrupted. Your local changes are in the stash there.`)
      void firstWindow.then(() => {
        events.publish({ type: 'stash-kept', folder, ...kept })
        writeNote(store, folder, undefined)
      })
    }),
  )
  await Promise.all(recoveries)
}

async function bringChangesBack(folder: string, note: Note): Promise<Kept | undefined> {
  // Earlier versions of the host only noted the newest stash from before the pull, not all of them.
  const { branch, stashBefore = '', stashesBefore = [stashBefore], kept } = note
  const message = /^Changes (?:before|on their way) /
  const stash = await findNewStash(folder, { branch, before: stashesBefore, message })
  if (stash === undefined) return undefined
  if (kept) return kept
  // The user may have continued to work in the folder. Don't restore the changes then.
  const isUntouched =
    (await currentBranch(folder)) === branch && (await git(folder, ['status', '--porcelain'])) === ''
  const outcome = isUntouched ? await unstashChanges(folder, stash) : keptIn(stash)
  const { stashReapplied, stashPreserved: _preserved, ...rest } = outcome
  return stashReapplied ? undefined : rest
}

const readNotes = (store: Store) => readHostValue<Record<string, Note>>(store, NAME) ?? {}

function writeNote(store: Store, folder: string, note: Note | undefined): void {
  writeHostValue(store, NAME, { ...readNotes(store), [folder]: note })
}
