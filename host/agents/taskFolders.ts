import { rmSync } from 'node:fs'
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { HostContext } from '../hostContext.ts'
import { ownPlace, type Place } from '../trust/trustedPlace.ts'

const parentOf = (dataDir: string) => join(dataDir, 'tasks')

/**
 * Creates a folder in which an agent does a small task for the host, such as writing a title, or only shows
 * what it offers. It is inside the host's data, because agents also follow the settings that they find in the
 * folders above. In the system's temporary folder, these could be another user's.
 */
export async function makeTaskFolder(
  { dataDir }: Pick<HostContext, 'dataDir'>,
  files: Readonly<Record<string, string>> = {},
): Promise<Place> {
  const parent = parentOf(dataDir)
  // Some people keep their home folder in Git. Without a repository here, agents would take all of it for the
  // project, and some make copies of their project.
  const repository = join(parent, '.git')
  for (const name of ['objects', 'refs'])
    await mkdir(join(repository, name), { recursive: true, mode: 0o700 })
  await writeFile(join(repository, 'HEAD'), 'ref: refs/heads/main\n')
  const folder = await mkdtemp(join(parent, 'quorvane-task-'))
  // Make the files executable, because some are scripts.
  for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text, { mode: 0o700 })
  return ownPlace(folder)
}

/**
 * Whether an agent's session was for a task of the host. Agents store these sessions like any other, and they
 * mustn't be listed as the user's. The other names are those of earlier versions.
 */
export const isTaskFolder = (folder: string) => /^quorvane-(task|agent|question)-/.test(basename(folder))

/** Deletes the folders that a killed host has left behind. */
export const removeTaskFolders = ({ dataDir }: Pick<HostContext, 'dataDir'>): void =>
  rmSync(parentOf(dataDir), { recursive: true, force: true })
