import type { HostContext } from '../hostContext.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'
import { inCheckoutQueue } from './checkoutQueue.ts'
import { git } from './git.ts'
import { currentBranch } from './readHead.ts'
import { findNewStash, listStashes, putChangesBack } from './stash.ts'

/* A pull keeps the user's changes in the stash for a while. When the host dies then, its next run fetches them out. */

type Note = { branch: string; stashesBefore?: string[]; stashBefore?: string }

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

export async function recoverInterruptedPulls({ store, log }: HostContext): Promise<void> {
  const recoveries = Object.entries(readNotes(store)).map(([folder, note]) =>
    inCheckoutQueue(folder, async () => {
      const isBack = await bringChangesBack(folder, note).catch(() => false)
      if (!isBack) log('git', `A pull in ${folder} was cut short. Your local changes are in the stash there.`)
      writeNote(store, folder, undefined)
    }),
  )
  await Promise.all(recoveries)
}

async function bringChangesBack(folder: string, note: Note): Promise<boolean> {
  // Earlier versions noted the newest one alone.
  const { branch, stashBefore = '', stashesBefore = [stashBefore] } = note
  const message = /^Changes (?:before|on their way) /
  const stash = await findNewStash(folder, { branch, before: stashesBefore, message })
  if (stash === undefined) return true
  // The user may have gone on there meanwhile.
  const isUntouched =
    (await currentBranch(folder)) === branch && (await git(folder, ['status', '--porcelain'])) === ''
  return isUntouched && (await putChangesBack(folder, stash)).stashReapplied === true
}

const readNotes = (store: Store) => readHostValue<Record<string, Note>>(store, NAME) ?? {}

function writeNote(store: Store, folder: string, note: Note | undefined): void {
  writeHostValue(store, NAME, { ...readNotes(store), [folder]: note })
}
