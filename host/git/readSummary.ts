import type { GitFileChange } from '../../renderer/contracts/records/git/gitStatus.ts'
import { git } from './git.ts'
import { hideInnerWorktrees } from './hideInnerWorktrees.ts'
import { type Changes, HERE, LINK } from './readChanges.ts'
import { currentBranch, type Head } from './readHead.ts'
import type { Repository } from './repository.ts'

export type Summary = {
  staged: GitFileChange[]
  changed: Changes
  untracked: GitFileChange[]
  head: Head
  /** The ignored paths, if requested. Folders end with a slash, and their contents aren't listed. */
  ignored: string[]
}

const STATUS = [
  'status',
  '--porcelain=v2',
  '--branch',
  '--untracked-files=all',
  '--find-renames',
  '-z',
] as const

/**
 * Reads the whole Git status except the line counts. Uses a single process, because windows regularly request
 * this for every project.
 */
export async function readSummary(
  folder: string,
  repository: Repository,
  { signal, withIgnored = false }: { signal?: AbortSignal | undefined; withIgnored?: boolean },
): Promise<Summary> {
  const { prefix } = repository
  const args = [...STATUS, ...(withIgnored ? ['--ignored=matching'] : []), ...HERE]
  const [output, branch] = await Promise.all([git(folder, args, { signal }), currentBranch(folder)])
  const summary: Summary = {
    staged: [],
    changed: { files: [], conflicts: [] },
    untracked: [],
    head: { branch, tracking: '', ahead: 0, behind: 0 },
    ignored: [],
  }
  const { staged, changed, untracked, head, ignored } = summary
  // Git lists all new files one by one, but only the folder of a nested repository.
  const isRepository = (record: string) => record.startsWith('? ') && record.endsWith('/')
  const below = (path = '') => path.slice(prefix.length)
  const records = output.split('\0')
  const inner = records.filter(isRepository).map((record) => record.slice(2))
  const hidden = await hideInnerWorktrees(repository, inner)
  let upstream = ''
  for (let index = 0; index < records.length; index += 1) {
    const record = records[index]!
    const [kind, states = ''] = record.split(' ', 2)
    if (kind === '#') {
      const [, name, ...values] = record.split(' ')
      if (name === 'branch.oid' && values[0] !== '(initial)') head.commit = values[0]!
      if (name === 'branch.upstream') upstream = values.join(' ')
      // Git prints how many commits the branch is ahead and behind, unless the tracked branch was deleted.
      if (name === 'branch.ab')
        Object.assign(head, { tracking: upstream, ahead: Number(values[0]), behind: -Number(values[1]) || 0 })
    } else if (kind === '?') {
      const path = record.slice(2)
      if (hidden.has(path)) continue
      const change = fileChange(below(path).replace(/\/$/, ''), '?', false)
      untracked.push({ ...change, ...(path.endsWith('/') && { isRepository: true }) })
    } else if (kind === '!') ignored.push(below(record.slice(2)))
    else if (kind === 'u') {
      const fields = fieldsOf(record, 10)
      const revision = '0'.repeat(fields[9]!.length)
      const isSubmodule = fields[2]!.startsWith('S')
      const change = fileChange(below(fields[10]), 'U', false)
      changed.conflicts.push({ ...change, revision, ...(isSubmodule && { isRepository: true }) })
    } else if (kind === '1' || kind === '2') {
      const fields = fieldsOf(record, kind === '1' ? 8 : 9)
      const [, , submodule = '', , inIndex, inFolder, committed, indexed] = fields
      const path = below(fields.at(-1))
      const oldPath = kind === '2' ? below(records[(index += 1)]) : undefined
      const add = (letter = '.', isStaged: boolean, revision = '') => {
        if (letter === '.') return
        const change = fileChange(path, letter === 'T' ? 'M' : letter, isStaged)
        const files = isStaged ? staged : changed.files
        const hasOnlyNewFiles = !isStaged && submodule === 'S..U'
        const hasOnlyOwnChanges = !isStaged && submodule.startsWith('S.M')
        files.push({
          ...change,
          ...(letter === 'R' && { oldPath }),
          revision,
          ...(hasOnlyNewFiles && { hasOnlyNewFiles }),
          ...(hasOnlyOwnChanges && { hasOnlyOwnChanges }),
          ...((isStaged ? inIndex : inFolder) === LINK && { isRepository: true }),
        })
      }
      add(states[0], true, `${committed}:${indexed}`)
      add(states[1], false, indexed)
    }
  }
  return summary
}

const fileChange = (path: string, status: string, staged: boolean): GitFileChange => ({
  path,
  status,
  staged,
  insertions: 0,
  deletions: 0,
})

/** Splits a record of `git status` into its fields. The last one is the path, which may contain spaces. */
function fieldsOf(record: string, count: number): string[] {
  const parts = record.split(' ')
  return [...parts.slice(0, count), parts.slice(count).join(' ')]
}
