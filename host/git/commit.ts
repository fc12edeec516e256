import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import { resolve } from 'node:path'
import { ERROR_DETAILS_SEPARATOR } from '../../renderer/contracts/wire/names.ts'
import { HostError } from '../http/hostError.ts'
import { stageAll, unstageAll } from './changes.ts'
import { git, gitSucceeds } from './git.ts'
import { GitFailure } from './gitFailure.ts'
import { requireRepository } from './repository.ts'
import { withPrivateIndex } from './snapshotFolder.ts'
import { goOnWithSequence, settleConflicts, unfinishedCommand } from './unfinished.ts'

/** Commits what is staged under the folder, or everything there. */
export async function commit(folder: string, options: { message: string; addAll: boolean }): Promise<void> {
  const problem = await settleConflicts(folder)
  if (problem !== undefined) throw new HostError(409, 'open_conflicts', problem)
  const isStep = (await unfinishedCommand(folder)) === 'rebase'
  const hasStaged = () => gitSucceeds(folder, ['diff', '--cached', '--quiet']).then((isSame) => !isSame)
  // A rebase that stopped for an edit waits for whatever was changed since.
  if (options.addAll || (isStep && !(await hasStaged()))) await stageAll(folder)
  try {
    // A step may have been committed elsewhere, or need nothing any more.
    if (!isStep || (await hasStaged())) await commitStaged(folder, options.message)
  } catch (error) {
    throw error instanceof GitFailure ? await explain(error, folder) : error
  }
  await goOnWithSequence(folder)
}

async function commitStaged(folder: string, message: string): Promise<void> {
  // By standard input, since a message may be longer than an argument can be.
  const run = (env = {}) => git(folder, ['commit', '--quiet', '--file=-'], { input: message, env })
  // A merge is committed as a whole.
  if (!(await hasStagedOutside(folder)) || (await unfinishedCommand(folder))) {
    await run()
    return
  }
  await withPrivateIndex(folder, async (env) => {
    await git(folder, ['reset', '--quiet', '--', ...OUTSIDE], { env })
    await run(env)
  })
  // A hook may have changed what was committed, and the user's own index doesn't know yet.
  await unstageAll(folder)
}

/** All of the repository but this folder: its user sees nothing of that here, and may be at work there. */
const OUTSIDE = [':/', ':(exclude).']

const hasStagedOutside = async (folder: string) =>
  (await requireRepository(folder)).prefix !== '' &&
  !(await gitSucceeds(folder, ['diff', '--cached', '--quiet', '--', ...OUTSIDE]))

async function explain(failure: GitFailure, folder: string): Promise<Error> {
  const { printed } = failure
  if (/nothing (added )?to commit|no changes added to commit/.test(printed)) {
    const sentence = printed.includes('content in submodules)')
      ? 'What has changed lies in a submodule. Commit it there first.'
      : 'There is nothing to commit.'
    return new HostError(409, 'nothing_to_commit', sentence)
  }
  // Git ends the same way for all hooks and doesn't name the one that refused. Its own complaints begin differently.
  if (failure.exitCode !== 1 || /^(fatal|Aborting commit)/m.test(printed)) return failure
  const hooks = await presentHooks(folder)
  if (hooks.length === 0) return failure
  const sentence =
    hooks.length > 1
      ? 'A git hook refused the commit.'
      : hooks[0] === 'pre-commit'
        ? 'The pre-commit hook failed, so nothing was committed.'
        : `The ${hooks[0]} hook failed.`
  return new HostError(422, 'git_hook_failed', `${sentence}${ERROR_DETAILS_SEPARATOR}${printed}`)
}

async function presentHooks(folder: string): Promise<string[]> {
  const present = async (hook: string) => {
    const path = await git(folder, ['rev-parse', '--git-path', `hooks/${hook}`])
    const isThere = await access(resolve(folder, path.trim()), constants.X_OK).then(
      () => true,
      () => false,
    )
    return isThere ? [hook] : []
  }
  return (await Promise.all(['pre-commit', 'prepare-commit-msg', 'commit-msg'].map(present))).flat()
}
