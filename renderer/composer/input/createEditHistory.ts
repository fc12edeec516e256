const MAX_STEPS = 100
const MERGE_WINDOW_MS = 1000

export type EditHistory<Entry> = ReturnType<typeof createEditHistory<Entry>>

export function createEditHistory<Entry>({
  initial,
  now = Date.now,
  onDiscard,
}: {
  initial: Entry
  now?: () => number
  /** Called for each entry that can no longer be undone or redone, together with the entries that remain. */
  onDiscard?: (entry: Entry, remaining: readonly Entry[]) => void
}) {
  let past: Entry[] = []
  let present = initial
  let future: Entry[] = []
  let lastStep: { mergeKey: string; at: number } | undefined

  function become(entry: Entry, discarded: readonly Entry[]): void {
    present = entry
    lastStep = undefined
    for (const each of discarded) onDiscard?.(each, [...past, present, ...future])
  }

  function step(from: Entry[], to: Entry[]): Entry | undefined {
    const entry = from.pop()
    if (entry === undefined) return undefined
    to.push(present)
    become(entry, [])
    return entry
  }

  return {
    current: () => present,
    /** Adds an entry. Edits with the same merge key become one step, unless there is a pause between them. */
    record(entry: Entry, mergeKey?: string): void {
      const at = now()
      const merges =
        lastStep !== undefined && lastStep.mergeKey === mergeKey && at - lastStep.at < MERGE_WINDOW_MS
      const discarded = future.splice(0)
      ;(merges ? discarded : past).push(present)
      become(entry, [...discarded, ...past.splice(0, past.length - MAX_STEPS)])
      if (mergeKey) lastStep = { mergeKey, at }
    },
    replaceCurrent: (entry: Entry) => become(entry, [present]),
    reset(entry: Entry): void {
      const discarded = [...past, present, ...future]
      past = []
      future = []
      become(entry, discarded)
    },
    undo: () => step(past, future),
    redo: () => step(future, past),
  }
}
