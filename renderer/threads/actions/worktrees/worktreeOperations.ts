import type { Project } from '../../../contracts/records/projects/project.ts'

/*
 * Setup scripts install packages and the like, which is too much for a machine to do in several worktrees at once: they
 * run one after another.
 */

type Operation = { key: string; run: () => Promise<unknown>; finish: () => void }

const waiting: Operation[] = []
let isRunning = false

/** Resolves when the operation is over, however it ended, or was cancelled before it began. */
export function queueWorktreeOperation(key: string, run: () => Promise<unknown>): Promise<void> {
  return new Promise((finish) => {
    waiting.push({ key, run, finish })
    if (!isRunning) void runWaiting()
  })
}

export function cancelWorktreeOperations(key: string): void {
  const cancelled = waiting.filter((operation) => operation.key === key)
  for (const operation of cancelled) {
    waiting.splice(waiting.indexOf(operation), 1)
    operation.finish()
  }
}

async function runWaiting(): Promise<void> {
  isRunning = true
  for (let next = waiting.shift(); next; next = waiting.shift()) {
    try {
      await next.run()
    } catch {
      // Whoever queued it reports its failures; the next one runs all the same.
    }
    next.finish()
  }
  isRunning = false
}

export function worktreeOperationKey({ id, location }: Project, worktreePath: string): string {
  return `${id}:${normalizeWorktreePathKey(worktreePath, location.kind === 'windows')}`
}

/** Equal for all ways of writing one path. */
export function normalizeWorktreePathKey(path: string, caseInsensitive: boolean): string {
  const key = path.replaceAll('\\', '/').replace(/\/+$/, '')
  return caseInsensitive ? key.toLowerCase() : key
}
