import { appendFile, mkdir, readFile } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import type { Repository } from './repository.ts'

/** Hides a folder from git on this machine only, without a change to the project's own ignore files. */
export async function excludeFolder({ root, commonDir }: Repository, folder: string): Promise<void> {
  const pattern = `/${relative(root, folder).split(sep).join('/')}/`
  const file = join(commonDir, 'info', 'exclude')
  const present = await readFile(file, 'utf8').catch(() => '')
  if (present.split('\n').includes(pattern)) return
  await mkdir(join(commonDir, 'info'), { recursive: true })
  await appendFile(file, `${present === '' || present.endsWith('\n') ? '' : '\n'}${pattern}\n`)
}
