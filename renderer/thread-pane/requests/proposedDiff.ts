import { fileTextDiff } from '../../contracts/helpers/unifiedDiff.ts'
import type { RuntimePayload } from '../../contracts/records/threads/runtimeEvent.ts'
import { editDiffText } from '../../state/conversation/projection/diffs/editDiffText.ts'
import { argumentsOf } from '../../state/conversation/items/payload.ts'

/** The change that a tool call proposes. For a new file, agents send only its text. */
export function proposedDiff(payload: RuntimePayload): string | undefined {
  const { path, content } = argumentsOf(payload)
  const isNewFile = payload.changeKind === 'create' && typeof path === 'string' && typeof content === 'string'
  return editDiffText(payload) ?? (isNewFile ? fileTextDiff(path, '', content) : undefined)
}
