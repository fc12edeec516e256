import { rmSync } from 'node:fs'

const TRIES = 50

/**
 * Removes a folder. Retries, because a program that the test has started may still write to it. The retries
 * of Node itself don't cover files that are added during the removal.
 */
export function clearFolder(path: string): void {
  for (let tries = 1; ; tries += 1) {
    try {
      return rmSync(path, { recursive: true, force: true })
    } catch (error) {
      if (tries === TRIES) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 100)
    }
  }
}
