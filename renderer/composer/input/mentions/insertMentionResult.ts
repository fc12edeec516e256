/*
 * Turns a selected result into a chip, or into plain text for a crew member, in a single edit of
 * the editor. It finds the "@" query again at the caret instead of taking a range, so the caret
 * must still be there.
 */
import { skillSegmentFromFields } from '../../../runtime/values/segments.ts'
import { findTriggerAtCaret } from '../caret.ts'
import { createFileMentionChip, createMcpChip, createSlashChip, createThreadMentionChip } from '../chips.ts'
import { type ComposerEditor, replaceRange, withTrailingSpace } from '../createComposerEditor.ts'
import type { MentionResult } from './buildMentionResults.ts'

/** Replaces the "@" query at the caret. Returns the MCP servers that have to be enabled for the result. */
export function insertMentionResult(editor: ComposerEditor, result: MentionResult): readonly string[] {
  const range = findTriggerAtCaret(editor.root, '@')?.range
  // Nothing is inserted or enabled if the query is gone, or if no skill segment can be made from
  // the plugin's command.
  if (!range || (result.type === 'plugin' && !skillSegmentFromFields(result.command))) return []
  editor.edit(() => replaceRange(withTrailingSpace(range), ...resultMarkup(result)))
  if (result.type === 'plugin') return result.enablesMcpServerIds ?? []
  // A server's `path` is its id. The caller has to enable it, as the chip alone doesn't.
  return result.type === 'mcp' && !result.enabled ? [result.path] : []
}

function resultMarkup(result: MentionResult): (Node | string)[] {
  const { path, name } = result
  switch (result.type) {
    case 'crew':
      return [`@${name} `]
    case 'thread':
      return [createThreadMentionChip({ threadId: path, title: name }), ' ']
    case 'plugin':
      return [createSlashChip({ pluginId: path, pluginName: name, ...result.command }), ' ']
    case 'mcp':
      return [createMcpChip({ id: path, name }), ' ']
    case 'file':
    case 'directory':
      return [createFileMentionChip(path, name, result.type === 'directory'), ' ']
  }
}
