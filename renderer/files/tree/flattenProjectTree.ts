import type { ProjectTreeEntry } from '../../contracts/records/projects/projectFile.ts'

export type EntryType = 'file' | 'directory'

/** A new or existing file or folder whose name the user is currently typing. */
export type TreeDraft =
  | { mode: 'create'; type: EntryType; parentPath: string }
  | { mode: 'rename'; path: string }

export type TreeRow = { key: string; depth: number } & (
  | { kind: 'entry'; entry: ProjectTreeEntry }
  | { kind: 'draft'; parentPath: string; type: EntryType }
  | { kind: 'loading' }
)

type Tree = {
  expandedPaths: Record<string, boolean>
  loadingPaths: Record<string, boolean>
  directoryEntries: Record<string, ProjectTreeEntry[]>
}

/** Returns the visible rows, in the host's order. */
export function flattenProjectTree(tree: Tree, draft: TreeDraft | undefined): TreeRow[] {
  const rows: TreeRow[] = []
  function walk(parentPath: string, depth: number) {
    // The key of the row for a new entry starts with a slash, so that it never equals the path of a file.
    if (draft?.mode === 'create' && draft.parentPath === parentPath) {
      rows.push({
        kind: 'draft',
        key: `/draft/${draft.type}/${parentPath}`,
        depth,
        parentPath,
        type: draft.type,
      })
    }
    const entries = listingOf(tree, parentPath)
    if (!entries && tree.loadingPaths[parentPath] === true)
      rows.push({ kind: 'loading', key: `/loading/${parentPath}`, depth })
    for (const entry of entries ?? []) {
      rows.push({ kind: 'entry', key: entry.path, depth, entry })
      if (entry.type === 'directory' && tree.expandedPaths[entry.path] === true) walk(entry.path, depth + 1)
    }
  }
  walk('', 0)
  return rows
}

/** Uses `hasOwn`, because a folder may have a name such as `constructor`. */
export function listingOf({ directoryEntries }: Pick<Tree, 'directoryEntries'>, path: string) {
  return Object.hasOwn(directoryEntries, path) ? directoryEntries[path] : undefined
}

export const parentPathOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')))
export const childPathOf = (parentPath: string, name: string) => (parentPath ? `${parentPath}/${name}` : name)
