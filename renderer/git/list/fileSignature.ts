import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'

/** Returns a text that only changes if the file's diff may have changed. */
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
