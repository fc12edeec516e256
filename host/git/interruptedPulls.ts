import type { HostEventOf } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import type { HostContext } from '../hostContext.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'
import { inCheckoutQueue } from './checkoutQueue.ts'
import { git } from './git.ts'
import { currentBranch } from './readHead.ts'
import { findNewStash, keptIn, listStashes, putChangesBack } from './stash.ts'

/* A pull keeps the user's changes in the stash for a while. When the host dies then, its next run fetches them out. */

/** Why changes are still in the stash. */
type Kept = Pick<HostEventOf<'stash-kept'>, 'reapplyConflicting' | 'keptStash' | 'leftInStash'>
type Note = {
  branch: string
  stashesBefore?: string[]
  stashBefore?: string
  /** An earlier run has tried to bring the changes back, and no window came to be told. */
  kept?: Kept
}

const NAME = 'pullsWithStash'

/** Runs a pull or merge, with a note for as long as it may have changes set aside. */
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

/** Tells of changes that stay in the stash once there is a window. */
export async function recoverInterruptedPulls(
  { store, events, log }: HostContext,
  firstWindow: Promise<void>,
): Promise<void> {
  const recoveries = Object.entries(readNotes(store)).map(([folder, note]) =>
    inCheckoutQueue(folder, async () => {
      const kept = await bringChangesBack(folder, note).catch((): Kept => ({}))
      writeNote(store, folder, kept && { ...note, kept })
      if (!kept) return
      log('git', `A pull in ${folder} was cut short. Your local changes are in the stash there.`)
      void firstWindow.then(() => {
        events.publish({ type: 'stash-kept', folder, ...kept })
        writeNote(store, folder, undefined)
      })
    }),
  )
  await Promise.all(recoveries)
}

async function bringChangesBack(folder: string, note: Note): Promise<Kept | undefined> {
  // Earlier versions noted the newest one alone.
  const { branch, stashBefore = '', stashesBefore = [stashBefore], kept } = note
  const message = /^Changes (?:before|on their way) /
  const stash = await findNewStash(folder, { branch, before: stashesBefore, message })
  if (stash === undefined) return undefined
  if (kept) return kept
  // The user may have gone on there meanwhile.
  const isUntouched =
    (await currentBranch(folder)) === branch && (await git(folder, ['status', '--porcelain'])) === ''
  const outcome = isUntouched ? await putChangesBack(folder, stash) : keptIn(stash)
  const { stashReapplied, stashPreserved: _preserved, ...rest } = outcome
  return stashReapplied ? undefined : rest
}

const readNotes = (store: Store) => readHostValue<Record<string, Note>>(store, NAME) ?? {}

function writeNote(store: Store, folder: string, note: Note | undefined): void {
  writeHostValue(store, NAME, { ...readNotes(store), [folder]: note })
}
