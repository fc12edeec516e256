import { rmSync } from 'node:fs'

const TRIES = 50

/**
 * What a test has started may write for another moment where it worked. Node's own tries are for the files that it found at
 * first.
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
