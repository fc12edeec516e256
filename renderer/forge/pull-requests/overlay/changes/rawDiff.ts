import type { PrFile } from '../../../../contracts/records/git/pullRequest.ts'
import { diffFilePath } from '../../../../contracts/helpers/diffFilePath.ts'
import { iterateDiffLines } from '../../../../contracts/helpers/iterateDiffLines.ts'

/** By file path, the piece of a raw diff that begins with the file's "diff --git" line. */
export type PatchMap = ReadonlyMap<string, string>

const SPLITS_KEPT = 3

const splits = new Map<string, PatchMap>()

/** The same text always gives the same map, so what is derived from one can be kept with it. */
export function splitRawDiffByFile(rawDiff: string): PatchMap {
  const patches = splits.get(rawDiff) ?? split(rawDiff)
  splits.delete(rawDiff)
  splits.set(rawDiff, patches)
  if (splits.size > SPLITS_KEPT) splits.delete(splits.keys().next().value!)
  return patches
}

function split(rawDiff: string): PatchMap {
  // Only after a line feed: a changed line may hold other line breaks, and must not pass for the patch of another file.
  const pieces = rawDiff.split(/\n(?=diff --git )/)
  const patches = new Map<string, string>()
  for (const piece of pieces) {
    const path = diffFilePath(piece)
    if (path) patches.set(path, piece)
  }
  return patches
}

/** What a single commit changed: the forge tells the files of the whole pull request only. */
export function commitDiffFiles(patches: PatchMap): PrFile[] {
  return Array.from(patches, ([path, patch]) => {
    const lines = [...iterateDiffLines(patch)]
    return {
      path,
      additions: lines.filter(({ oldNumber }) => oldNumber === undefined).length,
      deletions: lines.filter(({ newNumber }) => newNumber === undefined).length,
    }
  })
}
