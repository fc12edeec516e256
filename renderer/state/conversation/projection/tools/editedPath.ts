/*
 * Finds the file that an edit concerns and reduces paths to comparable keys. The lookup goes from
 * the payload's own path through arguments and locations to the first matching diff header, where
 * it takes the name after "b/".
 */
import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { normalizeAttachmentPathKey } from '../../../../contracts/images/refs.ts'
import { argumentsOf, firstText } from '../../items/payload.ts'
import { editDiffText } from '../diffs/editDiffText.ts'
import { argumentPath, locationPaths } from './toolArguments.ts'

export function editedPath(payload: RuntimePayload): string | undefined {
  return (
    firstText(payload, 'path') ??
    argumentPath(argumentsOf(payload)) ??
    locationPaths(payload)[0] ??
    /^diff --git a\/.* b\/(.*)$/m.exec(editDiffText(payload) ?? '')?.[1]
  )
}

/** Returns the same key for different spellings of one path. */
export function pathKey(path: string): string {
  // A path that cannot be normalized is used as it stands. `./src/a.ts` and `src/a.ts` both end up
  // as `src/a.ts`.
  return (normalizeAttachmentPathKey(path) ?? path).replace(/^\.\//, '')
}
