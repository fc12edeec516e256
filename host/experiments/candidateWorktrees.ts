import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import type { WorktreeInfo } from '../../renderer/contracts/records/git/gitStatus.ts'
import { hasBranch, deleteBranch } from '../git/branches.ts'
import { checkRef } from '../git/checkNames.ts'
import { runGit } from '../git/git.ts'
import { noteOnBranch, readBranchNote, requireOwner } from '../git/worktreeOwner.ts'
import { addWorktree, findWorktree, listWorktrees, removeWorktree } from '../git/worktrees.ts'
import { HostError } from '../http/hostError.ts'

export type Candidate = ProcedurePayload<'removeExperimentWorktrees'>['candidates'][number]
type Origin = Omit<ProcedurePayload<'createExperimentWorktrees'>, 'projectLocation' | 'candidates'>

/** Creates the worktree of a candidate, and returns its path. Idempotent. */
export async function createCandidateWorktree(
  folder: string,
  candidate: Candidate,
  { sourceBranch, baseCommit, ...place }: Origin,
): Promise<string> {
  const branch = checkRef(candidate.branch)
  if (await hasBranch(folder, branch)) {
    const made = await findCandidateWorktree(folder, candidate)
    if (made) return made.path
    throw new HostError(409, 'branch_exists', `The branch "${branch}" already exists.`)
  }
  // Note the owner on the branch before creating the worktree. If a hook fails or the host is killed halfway,
  // this note shows that the remains are ours and can be removed.
  await noteOnBranch(folder, branch, 'owner', candidate.ownerToken)
  await noteOnBranch(folder, branch, 'source', checkRef(sourceBranch))
  return (await addWorktree(folder, { ...place, branch, createBranch: true, startPoint: baseCommit })).path
}

/**
 * Returns the worktree of a candidate, or undefined if it no longer exists. Throws if it has another owner,
 * or another branch checked out.
 */
export async function findCandidateWorktree(
  folder: string,
  { branch, ownerToken, worktreePath }: Candidate,
): Promise<WorktreeInfo | undefined> {
  const atPath = worktreePath === undefined ? undefined : await findWorktree(folder, worktreePath)
  if (atPath && atPath.branch !== branch)
    throw new HostError(409, 'worktree_branch_changed', "The candidate's worktree is on another branch now.")
  const worktree = atPath ?? (await listWorktrees(folder)).find((one) => one.branch === branch)
  if (worktree) await requireOwner(folder, branch, ownerToken)
  return worktree
}

/**
 * Removes the worktree of a candidate, together with its branch and all work in it. Idempotent. Returns the
 * folder if files are left in it.
 */
export async function removeCandidateWorktree(
  folder: string,
  candidate: Candidate,
): Promise<string | undefined> {
  const branch = checkRef(candidate.branch)
  const worktree = await findCandidateWorktree(folder, candidate)
  const left =
    worktree && (await removeWorktree(folder, { path: worktree.path, force: true, deleteBranch: false }))
  if ((await readBranchNote(folder, branch, 'owner')) !== candidate.ownerToken) return left
  if (await hasBranch(folder, branch)) await deleteBranch(folder, { branch, force: true })
  else await runGit(folder, ['config', '--local', '--remove-section', `branch.${branch}`])
  return left
}
