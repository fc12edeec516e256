import type { Project } from '../../../contracts/records/projects/project.ts'

/*
 * Runs the setup scripts of worktrees one after another. They install packages and the like, which would
 * overload a machine if several ran at once.
 */

type Operation = { key: string; run: () => Promise<unknown>; finish: () => void }

const waiting: Operation[] = []
let isRunning = false

/** Resolves when the operation has ended, successfully or not, or was cancelled before it began. */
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
      // Operations report their own failures. Continue with the next one.
    }
    next.finish()
  }
  isRunning = false
}

export function worktreeOperationKey({ id, location }: Project, worktreePath: string): string {
  return `${id}:${normalizeWorktreePathKey(worktreePath, location.kind === 'windows')}`
}

/** Returns the same key for all spellings of a path. */
export function normalizeWorktreePathKey(path: string, caseInsensitive: boolean): string {
  const key = path.replaceAll('\\', '/').replace(/\/+$/, '')
  return caseInsensitive ? key.toLowerCase() : key
}
