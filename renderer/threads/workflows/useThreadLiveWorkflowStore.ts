/*
 * Keeps a map of workflows believed to be running and publishes the ids of their threads. Callers
 * register a workflow or mark it as ended, and in between a single timer asks the host about each
 * watched one and removes those that are over. The next round is armed only after the current one
 * has finished, and no timer runs while the map is empty.
 */
import { create } from 'zustand'
import { latestWorkflowActivityAt, isWorkflowRunActive } from '../../contracts/helpers/workflowActivity.ts'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { WorkflowRun } from '../../contracts/records/threads/workflowRun.ts'
import { WORKFLOW_SEEN_MANIFEST_EXPIRY } from '../../contracts/wire/limits.ts'
import { callHost } from '../../runtime/bridge.ts'
import { quiet } from '../../state/app/quiet.ts'

/*
 * Tracks which threads have a running workflow. The tool call that starts a workflow may complete long before
 * the workflow does, so this store asks the host.
 */

type WorkflowSource = { manifestPath: string; location: ProjectLocation; transcriptDir?: string }
export type LiveWorkflow = WorkflowSource & { threadId: string; itemId: string }
type Watched = { threadId: string; source: WorkflowSource; registeredAt: number; manifestSeen: boolean }

export type ThreadLiveWorkflowStore = {
  liveThreadIds: ReadonlySet<string>
  register: (workflow: LiveWorkflow) => void
  markTerminal: (threadId: string, itemId: string) => void
}

const POLL_MS = 4_000
const READS_AT_ONCE = 4
const UNSEEN_MANIFEST_EXPIRY = 10 * 60_000

/**
 * A thread can have several entries here, and it stays live until the last one is removed.
 */
const watched = new Map<string, Watched>()
let timer: ReturnType<typeof setTimeout> | undefined
let isPolling = false

export const useThreadLiveWorkflowStore = create<ThreadLiveWorkflowStore>()(
  quiet((set, get) => {
    const publish = () => {
      const threadIds = new Set([...watched.values()].map(({ threadId }) => threadId))
      const { liveThreadIds } = get()
      const isSame =
        threadIds.size === liveThreadIds.size && [...threadIds].every((id) => liveThreadIds.has(id))
      // Keeps the old set if the ids are equal, so that subscribers aren't notified for nothing.
      if (!isSame) set({ liveThreadIds: threadIds })
    }

    const remove = (key: string) => {
      if (!watched.delete(key)) return
      publish()
      if (watched.size > 0) return
      clearTimeout(timer)
      timer = undefined
    }

    const arm = () => {
      // During a round this does nothing. A workflow registered then is picked up when `poll` arms
      // the timer at its end.
      if (timer || isPolling || watched.size === 0) return
      timer = setTimeout(() => void poll(), POLL_MS)
    }

    const poll = async () => {
      timer = undefined
      isPolling = true
      const keys = [...watched.keys()]
      // Four of these loops share the queue. `shift` runs without a pause, so no key is taken
      // twice. With six keys, four are read at once, and the other two go to the loops that finish
      // first.
      const checkNext = async (): Promise<void> => {
        const key = keys.shift()
        if (key === undefined) return
        if (await isOver(key)) remove(key)
        return checkNext()
      }
      await Promise.all(Array.from({ length: READS_AT_ONCE }, checkNext))
      // Relies on `isOver` not rejecting. Otherwise `isPolling` would stay true and polling would
      // end for good.
      isPolling = false
      arm()
    }

    return {
      liveThreadIds: new Set(),
      register: ({ threadId, itemId, ...source }) => {
        const key = workflowKey(threadId, itemId)
        const known = watched.get(key)
        if (known && isSameData(known.source, source)) return
        // A changed source replaces the entry but keeps its age, so registering again doesn't
        // extend the expiry.
        const { registeredAt, manifestSeen } = known ?? { registeredAt: Date.now(), manifestSeen: false }
        watched.set(key, { threadId, source, registeredAt, manifestSeen })
        publish()
        arm()
      },
      markTerminal: (threadId, itemId) => remove(workflowKey(threadId, itemId)),
    }
  }),
)

export function useThreadHasLiveWorkflow(threadId: string): boolean {
  return useThreadLiveWorkflowStore((state) => state.liveThreadIds.has(threadId))
}

/**
 * Whether the workflow run has ended. Never rejects: after a failed read, the run still counts as active for
 * some time.
 */
async function isOver(key: string): Promise<boolean> {
  const workflow = watched.get(key)
  if (!workflow) return false
  let run: WorkflowRun | null = null
  try {
    run = (await callHost('workflowGetRun', workflow.source)).run
  } catch {
    // Treat a failed read like a missing run: the workflow only counts as over after some time.
  }
  // The entry was removed or replaced during the read, so this answer no longer applies to it.
  if (watched.get(key) !== workflow) return false
  if (run) workflow.manifestSeen = true
  const age = Date.now() - workflow.registeredAt
  // Age counts from the first registration. A run that was never found is over after ten minutes:
  // at 11 minutes, 660,000 exceeds 600,000. Once found, the other limit applies.
  const hasExpired = age > (workflow.manifestSeen ? WORKFLOW_SEEN_MANIFEST_EXPIRY : UNSEEN_MANIFEST_EXPIRY)
  if (!run) return hasExpired
  // An active run expires only if it shows no activity time at all.
  return !isWorkflowRunActive(run) || (hasExpired && latestWorkflowActivityAt(run) === undefined)
}

const workflowKey = (threadId: string, itemId: string) => `${threadId} ${itemId}`
