import { mkdir, readdir, readlink, realpath, rename, rm, rmdir, symlink } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { foldersOfDisabled, requireWithinProject, type SkillRoot } from './skillFolders.ts'

export async function moveSkill(path: string, folder: string): Promise<void> {
  const target = join(folder, basename(path))
  const way = await readlink(path).catch(() => undefined)
  if (way === undefined) return rename(path, target)
  const original = resolve(await realpath(dirname(path)), way)
  // Keep relative links relative, because the links in a project must also work on other machines.
  await linkFolder(isAbsolute(way) ? way : relative(await realpath(folder), original), target)
  await rm(path)
}

export const linkFolder = (from: string, to: string) => symlink(from, to, 'junction')

/**
 * Earlier versions moved disabled skills to a subfolder, where OpenCode still finds them. Moves these skills
 * out of the skills folder, if possible.
 */
export async function hideFormerlyDisabled(root: SkillRoot): Promise<void> {
  const [folder, former] = foldersOfDisabled(root.path)
  const names = (await readdir(former).catch(() => [])).filter((name) => !name.startsWith('.'))
  if (names.length === 0) return
  try {
    await requireWithinProject(root, former)
    await requireWithinProject(root, dirname(folder))
    await mkdir(folder, { recursive: true })
    await requireWithinProject(root, folder)
    const taken = await readdir(folder)
    for (const name of names.filter((each) => !taken.includes(each)))
      await moveSkill(join(former, name), folder)
    await rmdir(former)
  } catch {
    // Ignore errors: another scan may have moved the skills at the same time, or the folder is
    // write-protected.
  }
}
