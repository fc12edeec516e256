import { useEffect } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useOnlineGeneration } from '../../remote/servers/useOnlineGeneration.ts'
import { connectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import { connectionResumePoint } from '../../runtime/connections/connectionSequences.ts'
import { getThread } from '../../state/selectors/records.ts'
import { resumeUnlessHeld } from '../../threads/actions/sessions/resumeThread.ts'
import { retainThreadHistory } from '../../threads/history/retainThreadHistory.ts'

/**
 * The host run in which each thread's agent was last resumed. A run is identified by an id that the host
 * changes with every restart. An agent is resumed only once per run, so that it stays ended if the user ends
 * it.
 */
const seenToIn = new Map<string, string | undefined>()

/**
 * Resumes an agent's own interface after its host has restarted. Without this, the old output would look
 * alive but ignore what the user types, and a reloaded window would show nothing. Waits for the host to
 * report the thread, because another window may have resumed it already.
 */
export function useResumeAfterHostRestart({ id, remoteServerId }: Thread, isShown: boolean): void {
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
      // While no window shows the agent, for example because a laptop sleeps, the host ends it after some
      // time. Forget that it was already resumed, so that it is resumed when it is shown again.
      if (getThread(id)?.status !== 'inactive') seenToIn.delete(id)
    }
  }, [id, remoteServerId, isShown, connection])
}
