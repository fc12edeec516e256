import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { normalizeAttachmentPathKey } from '../../../../contracts/images/refs.ts'
import { argumentsOf, firstText } from '../../items/payload.ts'
import { editDiffText } from '../diffs/editDiffText.ts'
import { argumentPath, locationPaths } from './toolArguments.ts'

/** The file that a call changed. */
export function editedPath(payload: RuntimePayload): string | undefined {
  return (
    firstText(payload, 'path') ??
    argumentPath(argumentsOf(payload)) ??
    locationPaths(payload)[0] ??
    /^diff --git a\/.* b\/(.*)$/m.exec(editDiffText(payload) ?? '')?.[1]
  )
}

/** Equal for paths that name the same file in different ways. */
export function pathKey(path: string): string {
  return (normalizeAttachmentPathKey(path) ?? path).replace(/^\.\//, '')
}
