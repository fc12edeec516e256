import type { GitFileChange, GitStatusEntry } from '../../renderer/contracts/records/git/gitStatus.ts'
import { readChanges } from './readChanges.ts'

type Counting = (files: readonly GitFileChange[]) => Promise<GitFileChange[]>

/**
 * Counts the changed lines of files. Most of the time goes into starting Git. Therefore, files
 * that had changed at an earlier check are counted while Git still looks for the current changes,
 * and only the others afterwards.
 */
export function countChanges(
  folder: string,
  earlier: GitStatusEntry | undefined,
  signal: AbortSignal | undefined,
): Record<'staged' | 'unstaged', Counting> {
  const begin = (staged: boolean, expected: readonly GitFileChange[] = []): Counting => {
    const read = async (among: readonly GitFileChange[]) =>
      among.length > 0 ? (await readChanges(folder, { staged, among, signal })).files : []
    // If this fails, the files are read again below.
    const counting = read(expected.filter(({ status }) => status !== '?')).catch(() => [])
    return async (files) => {
      const counted = new Map((await counting).map((file) => [stateOf(file), file]))
      const rest = new Map(
        (await read(files.filter((file) => !counted.has(stateOf(file))))).map((file) => [file.path, file]),
      )
      // A file that was staged or unstaged since has no such change any more. Return it as it was found, or it would
      // be missing from both lists. If it was the only staged file, the next commit would include all changes.
      return files.map((file) => counted.get(stateOf(file)) ?? rest.get(file.path) ?? file)
    }
  }
  return { staged: begin(true, earlier?.staged), unstaged: begin(false, earlier?.unstaged) }
}

/**
 * Identifies a change by the file's version in Git's index. If somebody edits the file meanwhile, the file
 * watcher notices that, and the status is read again.
 */
const stateOf = ({ path, oldPath = '', status, revision }: GitFileChange) =>
  [path, oldPath, status, revision].join('\0')
