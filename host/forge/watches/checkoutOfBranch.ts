import { locationHostPath } from '../../../renderer/contracts/records/projects/location.ts'
import type { Project } from '../../../renderer/contracts/records/projects/project.ts'
import { hasBranch } from '../../git/branches.ts'
import { checkRef, checkRemote } from '../../git/checkNames.ts'
import { git } from '../../git/git.ts'
import { addWorktree, listWorktrees } from '../../git/worktrees.ts'

/** Where a branch is checked out, if anywhere. */
export async function findCheckout(project: Project, headBranch: string) {
  const worktrees = await listWorktrees(locationHostPath(project.location))
  return worktrees.find((worktree) => worktree.branch === headBranch)
}

/** Where an agent can work on a branch: wherever it is checked out, else in a new worktree. None is the project's folder. */
export async function checkoutOfBranch(
  project: Project,
  remote: string,
  headBranch: string,
): Promise<{ worktreePath?: string }> {
  const branch = checkRef(headBranch)
  const folder = locationHostPath(project.location)
  const known = await findCheckout(project, branch)
  if (known) return known.isMain ? {} : { worktreePath: known.path }
  await git(folder, ['fetch', '--quiet', '--', checkRemote(remote), branch])
  const createBranch = !(await hasBranch(folder, branch))
  const { path } = await addWorktree(folder, {
    branch,
    createBranch,
    ...(createBranch && { startPoint: `${remote}/${branch}` }),
  })
  if (createBranch) await git(path, ['branch', `--set-upstream-to=${remote}/${branch}`])
  return { worktreePath: path }
}
