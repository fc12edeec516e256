import { git } from './git.ts'
import { GitFailure } from './gitFailure.ts'

/**
 * Runs `git add --all`, and adds `--sparse` if Git requires it: agents create files in folders that a sparse
 * checkout leaves out, and merges can have conflicts there. Older versions of Git don't need the option.
 */
export async function stage(
  folder: string,
  args: readonly string[],
  options?: { input?: Buffer; env?: { GIT_INDEX_FILE: string } | undefined },
): Promise<void> {
  try {
    await git(folder, args, options)
  } catch (error) {
    if (!(error instanceof GitFailure && error.printed.includes('outside of your sparse-checkout')))
      throw error
    await git(folder, args.toSpliced(args.indexOf('--all'), 0, '--sparse'), options)
  }
}
