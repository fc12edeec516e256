import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'

/** Stays the same as long as the file's diff does. */
export function fileSignature({
  path,
  oldPath,
  status,
  staged,
  insertions,
  deletions,
  revision,
}: GitFileChange) {
  return [path, oldPath, status, staged, insertions, deletions, revision].join('|')
}
