import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import type { HostContext } from '../hostContext.ts'
import { askingDevice } from '../http/askingDevice.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { clearKeptFolders } from './keptFolders.ts'
import { clearOldCopies, onSafetyCopy } from './safetyCopies.ts'

const REPOSITORIES = 'repositoriesWithCopies'
const PLACES = 'placesWithKeptFolders'
const HOUR_MS = 60 * 60_000
const DAY_MS = 24 * HOUR_MS

/**
 * Notifies users of what the host keeps before it deletes or overwrites work: safety copies, and the folders of
 * deleted worktrees. Also deletes what has expired, even if its project was removed from this host.
 */
export function followSafetyCopies({ store, events, log }: HostContext): () => void {
  const read = (name: string) => readHostValue<string[]>(store, name) ?? []
  const note = (name: string, entry: string, isPresent: boolean) => {
    const known = read(name)
    if (known.includes(entry) === isPresent) return
    const others = known.filter((each) => each !== entry)
    writeHostValue(store, name, isPresent ? [...others, entry] : others)
  }
  const report = (error: Error) => log('git', error.message)
  const stopFollowing = onSafetyCopy({
    noteRepository: (commonDir, hasCopies) => note(REPOSITORIES, commonDir, hasCopies),
    tell: (kept) => events.notify({ type: 'work-kept', ...kept }),
    noteFolder(kept) {
      note(PLACES, dirname(kept.folder), true)
      const device = askingDevice()
      // If the disk is almost full, the folder may already be deleted now.
      const tell = () => existsSync(kept.folder) && events.notify({ type: 'folder-kept', ...kept }, device)
      clearFolders().then(tell).catch(report)
    },
  })
  function clearCopies() {
    for (const commonDir of read(REPOSITORIES)) clearOldCopies(commonDir).catch(report)
  }
  async function clearFolders() {
    for (const emptied of await clearKeptFolders(read(PLACES), report)) note(PLACES, emptied, false)
  }
  clearCopies()
  clearFolders().catch(report)
  const timers = [
    setInterval(clearCopies, DAY_MS).unref(),
    setInterval(() => void clearFolders().catch(report), HOUR_MS).unref(),
  ]
  return () => {
    for (const timer of timers) clearInterval(timer)
    stopFollowing()
  }
}
