import type { Store } from '../store/openStore.ts'

/**
 * Stores the answers of commands. A client that lost an answer sends the command again with the same
 * id, and must get the first answer instead of running the command twice. Failed commands leave no
 * receipt, since they changed nothing.
 */
export type CommandReceipts = {
  /**
   * Runs `work`, or returns the stored answer if the command has already run. `work` can write the command's
   * changes with `commit`, which stores the result as the command's answer in the same transaction. So don't
   * use `commit` for anything else.
   */
  run(command: string | undefined, work: (commit: Commit) => unknown): Promise<unknown>
}

export type Commit = <T>(write: () => T) => T

/**
 * Returned by frequent commands that changed nothing, so that the host doesn't store an answer for each of
 * them.
 */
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
