import type { Store } from '../store/openStore.ts'

/**
 * What repeated commands are answered from. A client that lost an answer sends the command again under the same
 * id; it must find the first outcome, not act twice. Refusals are not kept: they changed nothing.
 */
export type CommandReceipts = {
  /** Runs the command, or answers what it answered before. `commit` belongs to this one command. */
  run(command: string | undefined, work: (commit: Commit) => unknown): Promise<unknown>
}

export type Commit = <T>(write: () => T) => T

/** Answered by a command that changed nothing, and is asked for again and again. Nobody needs its receipt. */
export const NOTHING_DONE = Object.freeze({})

const KEPT_FOR_MS = 30 * 24 * 60 * 60_000
const PRUNE_EVERY_MS = 60 * 60_000

export function createCommandReceipts(store: Store): CommandReceipts {
  const running = new Map<string, Promise<unknown>>()
  const find = store.prepare('SELECT answer FROM command_receipts WHERE command = ?')
  const keep = store.prepare('INSERT INTO command_receipts (command, answer, created_at) VALUES (?, ?, ?)')
  let prunedAt = 0

  function prune(): void {
    if (Date.now() - prunedAt < PRUNE_EVERY_MS) return
    prunedAt = Date.now()
    store.prepare('DELETE FROM command_receipts WHERE created_at < ?').run(prunedAt - KEPT_FOR_MS)
  }

  async function runOnce(command: string, work: (commit: Commit) => unknown) {
    let kept = false
    const answer = await work((write) =>
      store.transaction(() => {
        const written = write()
        keep.run(command, JSON.stringify(written ?? {}), Date.now())
        kept = true
        return written
      }),
    )
    if (!kept && answer !== NOTHING_DONE) keep.run(command, JSON.stringify(answer ?? {}), Date.now())
    return answer
  }

  return {
    async run(command, work) {
      if (command === undefined) return work((write) => store.transaction(write))
      prune()
      const receipt = find.get<{ answer: string }>(command)
      if (receipt) return JSON.parse(receipt.answer) as unknown
      const already = running.get(command)
      if (already) return already
      const run = runOnce(command, work)
      running.set(command, run)
      try {
        return await run
      } finally {
        running.delete(command)
      }
    },
  }
}
