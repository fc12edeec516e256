import { git, LITERAL } from './git.ts'
import type { TurnChanges } from './keepOthersLines.ts'
import { requireRepository } from './repository.ts'
import { withPrivateIndex, type Snapshot } from './snapshotFolder.ts'

const NO_FILE = '-'

/**
 * Splits a turn at the edits that the user has made during it, so that only the changes between these edits
 * count as the agent's. Returns the agent's changes for each file that the user has edited, in order. The
 * list for a file is empty if only the user has changed it.
 */
export async function withoutEdits(
  folder: string,
  turn: { before: string; end: string },
  edits: Snapshot | undefined,
): Promise<Map<string, TurnChanges[]>> {
  const byPath = new Map<string, [before: string, after: string][]>()
  for (const line of edits?.leftOut ?? []) {
    const [, before = '', after = '', path = ''] = /^(\S+) (\S+) (.+)$/s.exec(line) ?? []
    byPath.set(path, [...(byPath.get(path) ?? []), [before, after]])
  }
  const found = new Map<string, TurnChanges[]>()
  for (const [path, changes] of byPath) {
    const own: TurnChanges[] = []
    let last = await blobOf(folder, turn.before, path)
    const end = await blobOf(folder, turn.end, path)
    for (const [before, after] of [...changes, [end, end] as const]) {
      if (last !== before) {
        const [from, to] = [
          await treeWith(folder, turn.end, path, last),
          await treeWith(folder, turn.end, path, before),
        ]
        own.push({ before: from, end: to, own: new Set([path]), byOthers: [] })
      }
      last = after
    }
    found.set(path, own)
  }
  return found
}

async function blobOf(folder: string, tree: string, path: string): Promise<string> {
  const listed = await git(folder, [LITERAL, 'ls-tree', tree, '--', path])
  return /^\d+ blob (\w+)/.exec(listed)?.[1] ?? NO_FILE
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
