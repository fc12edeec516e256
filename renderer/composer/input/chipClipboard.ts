import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { segmentPromptText } from '../../runtime/values/segments.ts'
import { CHIP_CHARACTER, editorRange, textAround } from './caret.ts'
import { createMcpChip, createSlashChip, createThreadMentionChip } from './chips.ts'
import { type ComposerEditor, replaceRange } from './createComposerEditor.ts'
import { parseComposerDom, restoreComposerDom } from './dom.ts'
import type { MentionCandidates } from './mentions/buildMentionResults.ts'
import { parsePastedPrompt, type PasteContext, type PastePiece } from './parsePastedPrompt.ts'

/**
 * The text that was last copied from the editor, together with its chips. Some chips couldn't be restored
 * from the text alone, because names may contain spaces. Kept here instead of on the clipboard, where a web
 * page could add a chip with hidden text.
 */
let copied: { text: string; segments: PromptSegment[] } | undefined

export function copyWithChips(range: Range): string {
  const segments = parseComposerDom(range.cloneContents())
  const text = segments.map(segmentPromptText).join('')
  copied = { text, segments }
  return text
}

/** Replaces the selection with pasted text. Returns the MCP servers that have to be enabled for it. */
export function pasteWithChips(
  editor: ComposerEditor,
  text: string,
  commands: readonly SlashCommandEntry[],
  candidates: MentionCandidates,
): string[] {
  const range = editorRange(editor.root)
  if (!text || !range) return []
  const lines = text.replace(/\r\n?/g, '\n')
  const fragment = new DocumentFragment()
  if (copied?.text === lines && copied.segments.some(({ kind }) => kind !== 'text')) {
    restoreComposerDom(fragment, copied.segments)
    editor.edit(() => replaceRange(range, fragment))
    return []
  }
  const context = pasteContextAt(editor.root, range)
  const { pieces, enableMcpServerIds } = parsePastedPrompt(lines, context, commands, candidates)
  appendPastePieces(fragment, pieces)
  editor.edit(() => replaceRange(range, fragment))
  return enableMcpServerIds
}

export function pasteContextAt(root: HTMLElement, range: Range): PasteContext {
  const { before, after } = textAround(root, range)
  return {
    atEditorStart: before === '',
    startsAtTokenBoundary: before.endsWith(CHIP_CHARACTER) || !/\S/.test(before.slice(-1)),
    followedByWhitespace: /^\s/.test(after),
  }
}

export function appendPastePieces(container: ParentNode, pieces: readonly PastePiece[]): void {
  for (const piece of pieces) container.append(pieceMarkup(piece))
}

function pieceMarkup(piece: PastePiece): Node | string {
  switch (piece.kind) {
    case 'text':
      return piece.content
    case 'slash_command':
      return createSlashChip(piece.command)
    case 'plugin':
      return createSlashChip({
        pluginId: piece.plugin.id,
        pluginName: piece.plugin.name,
        ...piece.plugin.command,
      })
    case 'mcp':
      return createMcpChip(piece.server)
    case 'thread':
      return createThreadMentionChip(piece.thread)
  }
}
