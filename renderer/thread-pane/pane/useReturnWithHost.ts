import { useEffect } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useOnlineGeneration } from '../../remote/servers/useOnlineGeneration.ts'
import { connectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import { connectionResumePoint } from '../../runtime/connections/connectionSequences.ts'
import { getThread } from '../../state/selectors/records.ts'
import { resumeUnlessHeld } from '../../threads/actions/sessions/resumeThread.ts'
import { retainThreadHistory } from '../../threads/history/retainThreadHistory.ts'

/** In which run of its host each thread was seen to. What the user ends after that stays away. */
const seenToIn = new Map<string, string | undefined>()

/**
 * An agent's own interface ends with its host. What it had drawn looks alive once the host is back, and would take what
 * the user types for nobody; a window that was loaded anew meanwhile shows nothing at all. Whether another window has
 * woken it is only known when the host has told of the thread again.
 */
export function useReturnWithHost({ id, remoteServerId }: Thread, isShown: boolean): void {
  const connection = useOnlineGeneration(remoteServerId)
  useEffect(() => {
    if (!isShown) return
    const generation = connectionGeneration(remoteServerId)
    let isWanted = true
    const { ready, release } = retainThreadHistory(id)
    async function seeTo() {
      if (!(await ready) || !isWanted || connectionGeneration(remoteServerId) !== generation) return
      const run = remoteServerId && connectionResumePoint(remoteServerId).epoch
      if (seenToIn.has(id) && seenToIn.get(id) === run) return
      seenToIn.set(id, run)
      resumeUnlessHeld(id)
    }
    ignoreFailure(seeTo())
    return () => {
      isWanted = false
      release()
      // While no window shows it, as when a laptop sleeps, its host ends it after some time.
      if (getThread(id)?.status !== 'inactive') seenToIn.delete(id)
    }
  }, [id, remoteServerId, isShown, connection])
}
