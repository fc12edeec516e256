/*
 * Replaces the editor's selection with pasted text in which recognised names have become chips.
 * The text around the selection decides which names may count, the parser cuts the text into
 * pieces, and the pieces become DOM nodes that enter the editor as one edit. The ids of MCP
 * servers to enable are handed back, as nothing here switches them on.
 */
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import { CHIP_CHARACTER, editorRange, textAround } from './caret.ts'
import { createFileMentionChip, createMcpChip, createSlashChip, createThreadMentionChip } from './chips.ts'
import { type ComposerEditor, replaceRange } from './createComposerEditor.ts'
import { mentionDisplayName } from './dom.ts'
import type { MentionCandidates } from './mentions/buildMentionResults.ts'
import { parsePastedPrompt, type PasteContext, type PastePiece } from './parsePastedPrompt.ts'

/** Puts plain text in the place of the selection. Returns the MCP servers that it needs switched on. */
export function pasteIntoEditor(
  editor: ComposerEditor,
  text: string,
  commands: readonly SlashCommandEntry[],
  candidates: MentionCandidates,
): string[] {
  const range = editorRange(editor.root)
  if (!text || !range) return []
  const context = pasteContextAt(editor.root, range)
  // Line endings become "\n" first, because the parser finds the borders of code blocks by "\n"
  // alone.
  const { pieces, enableMcpServerIds } = parsePastedPrompt(
    text.replace(/\r\n?/g, '\n'),
    context,
    commands,
    candidates,
  )
  const fragment = new DocumentFragment()
  appendPastePieces(fragment, pieces)
  editor.edit(() => replaceRange(range, fragment))
  return enableMcpServerIds
}

export function pasteContextAt(root: HTMLElement, range: Range): PasteContext {
  const { before, after } = textAround(root, range)
  // Nothing before the selection counts as a token boundary too: after "a " or a chip a name may
  // start, after "a" it may not.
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
      // The command's fields are spread last, so they win over a plugin field of the same name.
      return createSlashChip({
        pluginId: piece.plugin.id,
        pluginName: piece.plugin.name,
        ...piece.plugin.command,
      })
    case 'mcp':
      return createMcpChip(piece.server)
    case 'thread':
      return createThreadMentionChip(piece.thread)
    case 'file':
      return createFileMentionChip(piece.path, mentionDisplayName(piece.path), piece.isFolder)
  }
}
