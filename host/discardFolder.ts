import { rm } from 'node:fs/promises'

/**
 * Clears a temporary folder away after the work in it. Windows keeps one in which something still runs, or which a virus
 * scanner reads: that must not turn the work's success into a failure.
 */
export async function discardFolder(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true, maxRetries: 5 }).catch(() => undefined)
}
