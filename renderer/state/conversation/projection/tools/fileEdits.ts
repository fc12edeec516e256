/*
 * Recognizes file edits by exact tool names or by a leading verb, and for whole tool calls also by
 * the reported kind.
 */
import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { trimmedText } from '../../items/payload.ts'

const editTools: ReadonlySet<string> = new Set([
  'Edit',
  'Write',
  'MultiEdit',
  'NotebookEdit',
  'Patch',
  'ApplyPatch',
  'apply_patch',
])
/**
 * The verb has to end at a space, a colon or the end of the text, so "Edit: a.ts" matches but
 * "Editor settings" does not.
 */
const editingVerb =
  /^(?:edit|editing|write|writing|patch|patching|create|creating|delete|deleting|remove|removing)(?=[\s:]|$)/i

export function isFileEditName(name: string): boolean {
  return editTools.has(name) || editingVerb.test(name)
}

export function isFileEditToolCall(payload: RuntimePayload): boolean {
  const kind = trimmedText(payload.kind)?.toLowerCase()
  if (kind === 'edit' || kind === 'delete' || kind === 'move') return true
  const name = trimmedText(payload.name) ?? ''
  // The exact names are compared with the tool's name, but the verb is sought in the title if
  // there is one.
  return editTools.has(name) || editingVerb.test(trimmedText(payload.title) ?? name)
}
