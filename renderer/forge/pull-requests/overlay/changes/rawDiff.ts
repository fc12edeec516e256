import type { PrFile } from '../../../../contracts/records/git/pullRequest.ts'
import { diffFilePath } from '../../../../contracts/helpers/diffFilePath.ts'
import { iterateDiffLines } from '../../../../contracts/helpers/iterateDiffLines.ts'

/** The patches by file path. Each begins with the file's "diff --git" line. */
export type PatchMap = ReadonlyMap<string, string>

const SPLITS_KEPT = 3

const splits = new Map<string, PatchMap>()

/**
 * Splits a diff by file. Returns the same map again for the last few texts, so that callers can cache by it.
 */
export function splitRawDiffByFile(rawDiff: string): PatchMap {
  const patches = splits.get(rawDiff) ?? split(rawDiff)
  splits.delete(rawDiff)
  splits.set(rawDiff, patches)
  if (splits.size > SPLITS_KEPT) splits.delete(splits.keys().next().value!)
  return patches
}

function split(rawDiff: string): PatchMap {
  // Split at line feeds only. A changed line may contain another line break character, and what follows it
  // could look like the header of a file.
  const pieces = rawDiff.split(/\n(?=diff --git )/)
  const patches = new Map<string, string>()
  for (const piece of pieces) {
    const path = diffFilePath(piece)
    if (path) patches.set(path, piece)
  }
  return patches
}

/**
 * Returns the files that a single commit changed. They are taken from the diff, because the forge only lists
 * the files of the whole pull request.
 */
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
