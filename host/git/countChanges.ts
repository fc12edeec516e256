import type { GitFileChange, GitStatusEntry } from '../../renderer/contracts/records/git/gitStatus.ts'
import { readChanges } from './readChanges.ts'

type Counting = (files: readonly GitFileChange[]) => Promise<GitFileChange[]>

/**
 * Git's start is most of what counting lines takes. So what had changed at an earlier look is counted while git still looks
 * for what has changed by now, and then only the rest.
 */
export function countChanges(
  folder: string,
  earlier: GitStatusEntry | undefined,
  signal: AbortSignal | undefined,
): Record<'staged' | 'unstaged', Counting> {
  const begin = (staged: boolean, expected: readonly GitFileChange[] = []): Counting => {
    const read = async (among: readonly GitFileChange[]) =>
      among.length > 0 ? (await readChanges(folder, { staged, among, signal })).files : []
    // What fails here is read once more below.
    const counting = read(expected.filter(({ status }) => status !== '?')).catch(() => [])
    return async (files) => {
      const counted = new Map((await counting).map((file) => [stateOf(file), file]))
      const rest = new Map(
        (await read(files.filter((file) => !counted.has(stateOf(file))))).map((file) => [file.path, file]),
      )
      return files.flatMap((file) => counted.get(stateOf(file)) ?? rest.get(file.path) ?? [])
    }
  }
  return { staged: begin(true, earlier?.staged), unstaged: begin(false, earlier?.unstaged) }
}

/** As git's index has it. Who writes the file meanwhile has it read again. */
const stateOf = ({ path, oldPath = '', status, revision }: GitFileChange) =>
  [path, oldPath, status, revision].join('\0')
