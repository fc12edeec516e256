import { appendFile, mkdir, writeFile } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import type { Repository } from './repository.ts'

/** Hides a folder from Git on this machine only, without changing the project's ignore files. */
export async function excludeFolder(repository: Repository, folder: string): Promise<void> {
  const { file, pattern } = exclusionOf(repository, folder)
  const present = await readForeignText(file).catch(() => '')
  if (present.split('\n').includes(pattern)) return
  await mkdir(join(repository.commonDir, 'info'), { recursive: true })
  await appendFile(file, `${present === '' || present.endsWith('\n') ? '' : '\n'}${pattern}\n`)
}

/**
 * Reverts `excludeFolder` after the folder was deleted. Otherwise, Git would also hide a new folder with the
 * same name, in every checkout of the repository.
 */
export async function includeFolder(repository: Repository, folder: string): Promise<void> {
  const { file, pattern } = exclusionOf(repository, folder)
  const lines = (await readForeignText(file).catch(() => '')).split('\n')
  if (!lines.includes(pattern)) return
  await writeFile(file, lines.filter((line) => line !== pattern).join('\n'))
}

const exclusionOf = ({ root, commonDir }: Repository, folder: string) => ({
  file: join(commonDir, 'info', 'exclude'),
  pattern: `/${relative(root, folder).split(sep).join('/')}/`,
})
