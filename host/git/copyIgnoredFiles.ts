import { constants } from 'node:fs'
import { cp } from 'node:fs/promises'
import { join } from 'node:path'
import { git } from './git.ts'

/** Copies files that git ignores but that the project needs, such as local settings, into a new worktree. */
export async function copyIgnoredFiles(from: string, to: string, patterns: readonly string[]): Promise<void> {
  const wanted = patterns.map((pattern) => pattern.trim()).filter(Boolean)
  if (wanted.length === 0) return
  const pathspecs = wanted.map((pattern) => `:(glob)${anywhere(pattern)}`)
  const args = ['ls-files', '--others', '--ignored', '--exclude-standard', '-z', '--', ...pathspecs]
  // Other repositories and worktrees in the folder end with a slash.
  const files = (await git(from, args)).split('\0').filter((file) => file !== '' && !file.endsWith('/'))
  for (const file of files) {
    await cp(join(from, file), join(to, file), {
      force: false,
      verbatimSymlinks: true,
      // Large files then cost nothing where the disk can share them.
      mode: constants.COPYFILE_FICLONE,
    })
  }
}

/** As in ignore files: a bare name is looked for in every folder, and a folder means all that is in it. */
function anywhere(pattern: string): string {
  const path = pattern.replace(/^\//, '').replace(/\/$/, '/**')
  return pattern.includes('/') && pattern.indexOf('/') !== pattern.length - 1 ? path : `**/${path}`
}
