import { createHash } from 'node:crypto'
import { checkRef } from '../git/checkNames.ts'
import { git } from '../git/git.ts'
import { snapshotFolder } from '../git/snapshotFolder.ts'
import { type Candidate, findCandidateWorktree } from './candidateWorktrees.ts'
import { readOwnWork } from './ownWork.ts'

export type CapturedCandidate = {
  threadId: string
  headCommit: string
  tree: string
  /** The commit to which the agent's changes are compared. */
  base: string
}

/**
 * Captures the files of an experiment's candidates, if they still have a worktree. `hash` covers only what
 * the candidates have written themselves, so it stays the same when pending work is committed or the base
 * branch is merged.
 */
export async function captureCandidates(
  folder: string,
  baseCommit: string,
  candidates: readonly Candidate[],
): Promise<{ hash: string; captured: CapturedCandidate[] }> {
  const found = await Promise.all(
    candidates.map(async (candidate) => {
      const worktree = await findCandidateWorktree(folder, candidate)
      if (!worktree) return []
      // Include large new files as well, because they will be committed if this candidate wins. If they were
      // left out, the hash would change with that commit.
      const { tree } = await snapshotFolder(worktree.path, Infinity)
      const { base, last } = await readOwnWork(worktree.path, candidate.branch, baseCommit)
      const [present, own] = (await git(worktree.path, ['rev-parse', 'HEAD^{tree}', `${last}^{tree}`])).split(
        '\n',
      )
      const { threadId } = candidate
      const written = tree === present ? own : tree
      return [{ threadId, headCommit: worktree.commit, tree, base, written }]
    }),
  )
  const captured = found.flat()
  const content = JSON.stringify([baseCommit, captured.map(({ threadId, written }) => [threadId, written])])
  return { hash: createHash('sha256').update(content).digest('hex'), captured }
}

export async function countChanges(folder: string, base: string, tree: string) {
  const lines = (await diff(folder, base, tree, '--numstat')).split('\n').filter(Boolean)
  // For binary files, Git prints dashes instead of numbers. Count them as 0.
  const sum = (column: number) =>
    lines.reduce((all, line) => all + (Number(line.split('\t')[column]) || 0), 0)
  return { files: lines.length, insertions: sum(0), deletions: sum(1) }
}

/**
 * Returns the changes of as many files as fit. Files are never cut: half a change would look like a broken
 * one.
 */
export async function readPatch(folder: string, base: string, tree: string, maxLength: number) {
  let patch = ''
  let omittedFiles = 0
  for (const file of (await diff(folder, base, tree, '--patch')).split(/^(?=diff --git )/m)) {
    if (patch.length + file.length <= maxLength) patch += file
    else omittedFiles += 1
  }
  return { patch, omittedFiles }
}

function diff(folder: string, base: string, tree: string, form: string): Promise<string> {
  return git(folder, [
    // Treat files over 20 MB as binary: nobody reads their changes, and these would have to fit into memory.
    '-c',
    'core.bigFileThreshold=20m',
    'diff',
    '--no-ext-diff',
    '--no-textconv',
    '--no-relative',
    form,
    checkRef(base),
    tree,
    '--',
  ])
}
