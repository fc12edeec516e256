import type { GitFileChange } from '../../renderer/contracts/records/gitStatus.ts'

export type ParsedStatus = {
  /** Empty while no branch is checked out. */
  branch: string
  /** Absent before the first commit. */
  headSha?: string
  tracking: string
  ahead: number
  behind: number
  conflicts: GitFileChange[]
  staged: GitFileChange[]
  unstaged: GitFileChange[]
}

type Changes = Pick<ParsedStatus, 'conflicts' | 'staged' | 'unstaged'>

/** Reads `git status --porcelain=v2 -z --branch`. Paths lose the prefix of the folder that was asked for. */
export function parseStatus(output: string, prefix: string): ParsedStatus {
  const headers = new Map<string, string>()
  const changes: Changes = { conflicts: [], staged: [], unstaged: [] }
  const local = (path: string) => (path.startsWith(prefix) ? path.slice(prefix.length) : path)
  const records = output.split('\0')
  for (let index = 0; index < records.length; index += 1) {
    const record = records[index]!
    switch (record[0]) {
      case '#': {
        const [, name = '', value = ''] = /^# (\S+) (.*)$/s.exec(record) ?? []
        headers.set(name, value)
        break
      }
      case '1':
        addChange(changes, record.slice(2, 4), local(rest(record, 8)))
        break
      case '2':
        // The path that a renamed file had is a record of its own.
        addChange(changes, record.slice(2, 4), local(rest(record, 9)), local(records[(index += 1)] ?? ''))
        break
      case 'u':
        changes.conflicts.push(change(local(rest(record, 10)), 'U', false))
        break
      case '?':
        // A repository inside this one ends with a slash; it is listed as one thing.
        changes.unstaged.push(change(local(record.slice(2)).replace(/\/$/, ''), '?', false))
        break
    }
  }
  return { ...readHeaders(headers), ...changes }
}

function readHeaders(headers: ReadonlyMap<string, string>): Omit<ParsedStatus, keyof Changes> {
  const commit = headers.get('branch.oid')
  const branch = headers.get('branch.head') ?? ''
  const [, ahead, behind] = /^\+(\d+) -(\d+)$/.exec(headers.get('branch.ab') ?? '') ?? []
  return {
    branch: branch === '(detached)' ? '' : branch,
    ...(commit && commit !== '(initial)' && { headSha: commit }),
    // Without the two counts the tracked branch is gone, and there is nothing to track.
    tracking: ahead === undefined ? '' : (headers.get('branch.upstream') ?? ''),
    ahead: Number(ahead ?? 0),
    behind: Number(behind ?? 0),
  }
}

function addChange(changes: Changes, letters: string, path: string, oldPath?: string): void {
  const [inIndex = '.', inFolder = '.'] = letters
  if (inIndex !== '.') changes.staged.push(change(path, inIndex, true, oldPath))
  if (inFolder !== '.') changes.unstaged.push(change(path, inFolder, false, oldPath))
}

function change(path: string, letter: string, staged: boolean, oldPath?: string): GitFileChange {
  // A file that became a link, or the other way round, counts as modified.
  const status = letter === 'T' ? 'M' : letter
  return {
    path,
    ...(oldPath !== undefined && letter === 'R' && { oldPath }),
    status,
    staged,
    insertions: 0,
    deletions: 0,
  }
}

/** What follows after so many words; paths may hold spaces. */
function rest(record: string, words: number): string {
  let start = 0
  for (let word = 0; word < words; word += 1) start = record.indexOf(' ', start) + 1
  return record.slice(start)
}
