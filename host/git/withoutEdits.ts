import { git, LITERAL } from './git.ts'
import type { TurnChanges } from './keepOthersLines.ts'
import { requireRepository } from './repository.ts'
import { withPrivateIndex, type Snapshot } from './snapshotFolder.ts'

export const NO_FILE = '-'

/** A file's contents so far, and the changes to it that the agent has made. */
type Followed = { last: string; own: [before: string, after: string][] }

/**
 * Splits a turn at the edits that the user has made during it, so that only the changes between these edits
 * count as the agent's. Returns the agent's changes for each file that the user has edited, in order. The
 * list for a file is empty if only the user has changed it. If the user has moved a file, its new path has the
 * agent's changes.
 */
export async function withoutEdits(
  folder: string,
  turn: { before: string; end: string },
  edits: Snapshot | undefined,
): Promise<Map<string, TurnChanges[]>> {
  const found = new Map<string, TurnChanges[]>()
  if (!edits) return found
  const [start, end] = [await listBlobs(folder, turn.before), await listBlobs(folder, turn.end)]
  const files = new Map<string, Followed>()
  const note = (file: Followed, next: string) => {
    if (file.last !== next) file.own.push([file.last, next])
  }
  let former: { path: string; before: string; after: string } | undefined
  for (const line of edits.leftOut) {
    const [, before = '', after = '', path = ''] = /^(\S+) (\S+) (.+)$/s.exec(line) ?? []
    const file = files.get(path) ?? { last: start.get(path) ?? NO_FILE, own: [] }
    files.set(path, file)
    note(file, before)
    file.last = after
    const isMoved = before === NO_FILE && former?.after === NO_FILE && former.before === after
    const origin = isMoved && files.get(former!.path)
    if (origin) file.own.push(...origin.own.splice(0))
    former = { path, before, after }
  }
  for (const [path, file] of files) {
    note(file, end.get(path) ?? NO_FILE)
    const changes: TurnChanges[] = []
    for (const [before, after] of file.own) {
      const [from, to] = [
        await treeWith(folder, turn.end, path, before),
        await treeWith(folder, turn.end, path, after),
      ]
      changes.push({ before: from, end: to, own: new Set([path]), byOthers: [] })
    }
    found.set(path, changes)
  }
  return found
}

/** Returns the ids of all files in a tree, by path. */
async function listBlobs(folder: string, tree: string): Promise<Map<string, string>> {
  const listed = await git(folder, ['ls-tree', '-r', '-z', tree])
  return new Map(
    Array.from(listed.matchAll(/\d+ blob (\w+)\t([^\0]+)\0/g), ([, id = '', path = '']) => [path, id]),
  )
}

/** Returns a tree in which one file has other contents, or is missing. */
async function treeWith(folder: string, tree: string, path: string, blob: string): Promise<string> {
  const { prefix } = await requireRepository(folder)
  return withPrivateIndex(folder, async (env) => {
    await git(folder, ['read-tree', tree], { env, isPrivate: true })
    const listed = await git(folder, [LITERAL, 'ls-tree', tree, '--', path])
    const mode = blob === NO_FILE ? '0' : (/^\d+/.exec(listed)?.[0] ?? '100644')
    const id = blob === NO_FILE ? '0'.repeat(tree.length) : blob
    await git(folder, ['update-index', '-z', '--index-info'], {
      env,
      input: `${mode} ${id}\t${prefix}${path}\0`,
    })
    return (await git(folder, ['write-tree'], { env })).trim()
  })
}
