import { lstat, rename } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { discardFolder } from './discardFolder.ts'

/**
 * Moves a completely written folder to its target. The folders or links that it replaces are only deleted
 * after that, and restored if the move fails.
 */
export async function replaceFolder(
  formers: readonly string[],
  draft: string,
  target: string,
): Promise<void> {
  const moved: { former: string; aside: string }[] = []
  try {
    for (const former of formers) {
      if (!(await lstat(former).catch(() => undefined))) continue
      const aside = join(dirname(former), `${basename(draft)}.former`)
      await rename(former, aside)
      moved.push({ former, aside })
    }
    await rename(draft, target)
  } catch (error) {
    for (const { former, aside } of moved) await rename(aside, former)
    throw error
  }
  for (const { aside } of moved) await discardFolder(aside)
}
