import { setTimeout as wait } from 'node:timers/promises'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { isTurnActiveStatus } from '../../renderer/contracts/records/threads/thread.ts'
import { isSamePath } from '../files/hostPath.ts'
import type { HostContext } from '../hostContext.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import { inCheckoutQueue } from './checkoutQueue.ts'
import { isStashed } from './stashList.ts'
import { unfinishedCommand } from './unfinished.ts'
import { unstashChanges } from './unstash.ts'

/*
 * Restores changes that were stashed for a merge with conflicts once the merge is over. Usually, a
 * client ends the merge and restores them in the same request. But agents commit merges as well,
 * and so do users in a terminal.
 */

type Waiting = { location: ProjectLocation; stash: string }

const NAME = 'stashesOfMerges'
const LOOK_EVERY_MS = 2500

export type WaitingStashes = ReturnType<typeof createWaitingStashes>

export function createWaitingStashes({ store, catalog, events, signals, log }: HostContext) {
  const end = new AbortController()
  const read = () => readHostValue<Record<string, Waiting>>(store, NAME) ?? {}
  const write = (folder: string, waiting: Waiting | undefined) =>
    writeHostValue(store, NAME, { ...read(), [folder]: waiting })

  /**
   * Whether an agent is working in the folder. Stashed changes aren't restored then, because they would
   * disturb the agent. They could also be recorded as the agent's own changes, which the host determines
   * shortly after the turn.
   */
  const hasAgentAtWork = (folder: string) =>
    catalog.threads().some(({ status, projectId, worktreePath }) => {
      if (!isTurnActiveStatus(status)) return false
      const project = catalog.project(projectId)
      const place = worktreePath ?? (project && locationHostPath(project.location))
      return place !== undefined && isSamePath(place, folder)
    })

  async function follow(folder: string, { location, stash }: Waiting): Promise<void> {
    const isWaiting = () => read()[folder]?.stash === stash
    for (let quietLooks = 0; quietLooks < 2;) {
      await wait(LOOK_EVERY_MS, undefined, { signal: end.signal, ref: false })
      if (!isWaiting()) return
      // If the merge was aborted to start a rebase instead, the stash must not be restored in the middle of
      // the rebase.
      const isOver = (await unfinishedCommand(folder)) === undefined && !hasAgentAtWork(folder)
      quietLooks = isOver ? quietLooks + 1 : 0
    }
    await inCheckoutQueue(folder, async () => {
      // A client may have restored the stashed changes while this call was waiting.
      if (!isWaiting()) return
      write(folder, undefined)
      if (!(await isStashed(folder, stash))) return
      const { stashReapplied, reapplyConflicting, keptStash, leftInStash } = await unstashChanges(
        folder,
        stash,
      )
      if (stashReapplied) return
      log('git', stillThere(folder))
      events.publish({
        type: 'stash-kept',
        folder,
        ...(reapplyConflicting && { reapplyConflicting }),
        ...(keptStash && { keptStash }),
        ...(leftInStash && { leftInStash }),
      })
    })
    signals.filesChanged(location)
  }

  function start(folder: string, waiting: Waiting): void {
    follow(folder, waiting).catch((error: Error) => {
      if (end.signal.aborted) return
      write(folder, undefined)
      log('git', `${stillThere(folder)} ${error.message}`)
    })
  }
  for (const [folder, waiting] of Object.entries(read())) start(folder, waiting)

  return {
    add(location: ProjectLocation, stash: string): void {
      const folder = locationHostPath(location)
      write(folder, { location, stash })
      start(folder, { location, stash })
    },
    /**
     * Call when the request that ends a merge also restores the stashed changes, so that this isn't done
     * twice.
     */
    forget: (folder: string) => read()[folder] && write(folder, undefined),
    close: () => end.abort(),
  }
}

const stillThere = (folder: string) =>
  `Your changes from before a merge in ${folder} are still in the stash there.`
