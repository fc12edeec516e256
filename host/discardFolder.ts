import { rm } from 'node:fs/promises'

/**
 * Deletes a folder that is no longer needed, and ignores errors. Windows refuses if a program or virus
 * scanner still uses the folder, which must not make the preceding work fail.
 */
export async function discardFolder(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true, maxRetries: 5 }).catch(() => undefined)
}
