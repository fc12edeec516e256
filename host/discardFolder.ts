import { rm } from 'node:fs/promises'

/**
 * Clears a folder away that is needed no more. Windows keeps one in which something still runs, or which a virus scanner
 * reads: that must not turn the success of the work before into a failure.
 */
export async function discardFolder(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true, maxRetries: 5 }).catch(() => undefined)
}
