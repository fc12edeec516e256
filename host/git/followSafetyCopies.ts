import type { HostContext } from '../hostContext.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { clearOldCopies, onSafetyCopy } from './safetyCopies.ts'

const NAME = 'repositoriesWithCopies'
const DAY_MS = 24 * 60 * 60_000

/**
 * Notifies clients of the safety copies that the host makes before it deletes or overwrites work. Also
 * deletes expired copies, even if their project was removed from this host.
 */
export function followSafetyCopies({ store, events, log }: HostContext): () => void {
  const read = () => readHostValue<string[]>(store, NAME) ?? []
  const stopFollowing = onSafetyCopy({
    noteRepository(commonDir, hasCopies) {
      const known = read()
      if (known.includes(commonDir) === hasCopies) return
      const others = known.filter((each) => each !== commonDir)
      writeHostValue(store, NAME, hasCopies ? [...others, commonDir] : others)
    },
    tell: (kept) => events.publish({ type: 'work-kept', ...kept }),
  })
  function clear() {
    for (const commonDir of read())
      clearOldCopies(commonDir).catch((error: Error) => log('git', error.message))
  }
  clear()
  const daily = setInterval(clear, DAY_MS).unref()
  return () => {
    clearInterval(daily)
    stopFollowing()
  }
}
