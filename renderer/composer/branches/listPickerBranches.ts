import type { BranchList } from '../../contracts/records/git/gitStatus.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'

export type PickerBranch = BranchList['branches'][number]
export type BranchSection = 'pinned' | 'local' | 'remote'
export type BranchPickerItem =
  | { type: 'header'; id: string; section: BranchSection }
  | { type: 'branch'; id: string; branch: PickerBranch }

/**
 * Lists pinned, local and remote branches. Leaves out a remote branch if there is a local one with the same
 * name. Among the local branches, the current one comes first, followed by the default branch.
 */
export function listPickerBranches(
  list: BranchList | undefined,
  pinned: readonly string[],
  search: string,
): BranchPickerItem[] {
  if (!list) return []
  const query = search.trim().toLowerCase()
  const onOrigin = new Set(
    list.branches.flatMap(({ name, isRemote, remote }) => (isRemote && remote === 'origin' ? name : [])),
  )
  const rank = ({ name, isRemote }: PickerBranch) =>
    isRemote ? 3 : name === list.current ? 0 : name === list.defaultBranch ? 1 : 2
  const byName = new Map<string, PickerBranch>()
  for (const branch of list.branches.toSorted((a, b) => rank(a) - rank(b)))
    if (!byName.has(branch.name)) byName.set(branch.name, branch)

  const kept = [...byName.values()].filter(({ name, isRemote, remote }) => {
    const prefix = isRemote ? remote : onOrigin.has(name) && 'origin'
    return (prefix ? `${prefix}/${name}` : name).toLowerCase().includes(query)
  })
  const others = kept.filter(({ name }) => !pinned.includes(name))
  const section = (name: BranchSection, branches: PickerBranch[]): BranchPickerItem[] =>
    branches.length === 0
      ? []
      : [
          { type: 'header', id: `header-${name}`, section: name },
          ...branches.map((branch) => ({ type: 'branch', id: branch.name, branch }) as const),
        ]
  return [
    ...section(
      'pinned',
      pinned.flatMap((name) => kept.find((branch) => branch.name === name) ?? []),
    ),
    ...section(
      'local',
      others.filter(({ isRemote }) => !isRemote),
    ),
    ...section(
      'remote',
      others.filter(({ isRemote }) => isRemote),
    ),
  ]
}

/**
 * Returns the threads on a branch, including archived ones. If a thread's worktree still exists, the branch
 * that is checked out there counts, because the branch that is stored with the thread may be outdated.
 */
export function threadsOnBranch(
  threads: readonly Thread[],
  branch: string,
  worktreePaths: ReadonlyMap<string, string>,
): Thread[] {
  const known = new Set(worktreePaths.values())
  return threads.filter(({ worktreePath, worktreeBranch }) =>
    worktreePath && known.has(worktreePath)
      ? worktreePath === worktreePaths.get(branch)
      : worktreeBranch === branch,
  )
}
