import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import { resolve } from 'node:path'
import { ERROR_DETAILS_SEPARATOR } from '../../renderer/contracts/wire/names.ts'
import { HostError } from '../http/hostError.ts'
import { git } from './git.ts'
import type { GitFailure } from './gitFailure.ts'

/**
 * Explains that a hook refused a command. Git doesn't say which hook it was, so `hooks` lists the ones that
 * the command runs. Returns undefined if none of them exists.
 */
export async function hookFailure(
  folder: string,
  { printed }: Pick<GitFailure, 'printed'>,
  hooks: readonly string[],
): Promise<HostError | undefined> {
  const [present, ...others] = (await Promise.all(hooks.map((hook) => presentHook(folder, hook)))).flat()
  if (present === undefined) return undefined
  const sentence =
    others.length > 0
      ? 'A git hook refused the commit.'
      : present === 'pre-commit'
        ? 'The pre-commit hook failed, so nothing was committed.'
        : `The ${present} hook failed.`
  return new HostError(422, 'git_hook_failed', `${sentence}${ERROR_DETAILS_SEPARATOR}${printed}`)
}

/**
 * Explains that a hook refused a merge. Removes Git's last line, which explains how to complete the merge in
 * a terminal: the host may undo the merge right away.
 */
export async function mergeHookFailure(
  folder: string,
  { printed }: Pick<GitFailure, 'printed'>,
): Promise<HostError | undefined> {
  const reasons = printed.replace(/^Not committing merge;.*$/m, '').trim()
  if (reasons === printed) return undefined
  return hookFailure(folder, { printed: reasons }, ['pre-merge-commit', 'prepare-commit-msg', 'commit-msg'])
}

async function presentHook(folder: string, hook: string): Promise<string[]> {
  const path = await git(folder, ['rev-parse', '--git-path', `hooks/${hook}`])
  const isThere = await access(resolve(folder, path.trim()), constants.X_OK).then(
    () => true,
    () => false,
  )
  return isThere ? [hook] : []
}
