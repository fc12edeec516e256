import { headerLines } from '../../../../contracts/helpers/diffFilePath.ts'
import { sha256Hex } from '../../../../contracts/helpers/sha256.ts'
import type { PrFile } from '../../../../contracts/records/git/pullRequest.ts'
import { compareGitFileChanges } from '../../../../git/list/compareGitFileChanges.ts'
import type { PatchMap } from './rawDiff.ts'

export type FileChangeKind = 'added' | 'deleted' | 'renamed' | 'binary' | 'modified'

export type ChangedFileEntry = {
  file: PrFile
  patch: string | undefined
  kind: FileChangeKind
  /** Identifies the file's current change. See `changeFingerprint`. */
  readonly fingerprint: string
  /** Whether the diff is only shown on request. */
  large: boolean
}

export type FileNode = { kind: 'file'; name: string; path: string }
export type FolderNode = { kind: 'dir'; name: string; path: string; children: TreeNode[] }
export type TreeNode = FileNode | FolderNode

const LARGE_CHANGE = 1000

/**
 * Builds the tree of changed files. On each level, files come before folders. The diffs are shown in the same
 * order.
 */
export function buildChangedFileTree(paths: readonly string[]): TreeNode[] {
  const root: FolderNode = { kind: 'dir', name: '', path: '', children: [] }
  const folders = new Map([['', root]])
  for (const { path } of paths.map((path) => ({ path })).toSorted(compareGitFileChanges)) {
    const names = path.split('/')
    const name = names.pop()!
    let folder = root
    for (const [index, folderName] of names.entries()) {
      const folderPath = names.slice(0, index + 1).join('/')
      let next = folders.get(folderPath)
      if (!next) {
        next = { kind: 'dir', name: folderName, path: folderPath, children: [] }
        folders.set(folderPath, next)
        folder.children.push(next)
      }
      folder = next
    }
    folder.children.push({ kind: 'file', name, path })
  }
  for (const folder of folders.values()) {
    const isFile = ({ kind }: TreeNode) => kind === 'file'
    folder.children = [...folder.children.filter(isFile), ...folder.children.filter((node) => !isFile(node))]
  }
  return root.children
}

const filePaths = (nodes: readonly TreeNode[]): string[] =>
  nodes.flatMap((node) => (node.kind === 'file' ? node.path : filePaths(node.children)))

const entriesOf = new WeakMap<PatchMap, WeakMap<readonly PrFile[], ChangedFileEntry[]>>()

/**
 * Returns the changed files in the order of the tree. The list is cached for each pair of `files` and
 * `patches`.
 */
export function buildChangedFileEntries(files: readonly PrFile[], patches: PatchMap): ChangedFileEntry[] {
  let byFiles = entriesOf.get(patches)
  if (!byFiles) entriesOf.set(patches, (byFiles = new WeakMap()))
  let entries = byFiles.get(files)
  if (!entries) {
    const byPath = new Map(files.map((file) => [file.path, file]))
    entries = filePaths(buildChangedFileTree([...byPath.keys()])).map((path) =>
      toEntry(byPath.get(path)!, patches.get(path)),
    )
    byFiles.set(files, entries)
  }
  return entries
}

function toEntry(file: PrFile, patch: string | undefined): ChangedFileEntry {
  let fingerprint: string | undefined
  return {
    file,
    patch,
    kind: patch === undefined ? 'modified' : changeKind(patch),
    // Computed on demand: it is expensive for hundreds of files, and usually only needed for a few of them.
    get fingerprint() {
      return (fingerprint ??= changeFingerprint(file, patch))
    },
    large: file.additions + file.deletions >= LARGE_CHANGE,
  }
}

const KIND_MARKS = [
  ['binary', /^(Binary files |GIT binary patch)/],
  ['renamed', /^rename from /],
  ['added', /^new file mode /],
  ['deleted', /^deleted file mode /],
] as const

function changeKind(patch: string): FileChangeKind {
  const header = headerLines(patch)
  return KIND_MARKS.find(([, mark]) => header.some((line) => mark.test(line)))?.[0] ?? 'modified'
}

/**
 * Returns the fingerprint that is stored when a file is marked as viewed, so its format must not change.
 * Before the diff is loaded, it begins with "pending:" and contains only the numbers of added and deleted
 * lines.
 */
export function changeFingerprint({ additions, deletions }: PrFile, patch: string | undefined): string {
  const counts = `${additions}:${deletions}`
  return patch === undefined ? `pending:${counts}` : `ready:${counts}:${sha256Hex(patch)}`
}
