import type { editor } from 'monaco-editor/editor'

let registered: editor.ICodeEditor | undefined

/**
 * Registers the editor for the find command. The last registration wins, because editors register again when
 * they get the focus.
 */
export function registerEditorFind(codeEditor: editor.ICodeEditor): void {
  registered = codeEditor
}

export function unregisterEditorFind(codeEditor: editor.ICodeEditor): void {
  if (registered === codeEditor) registered = undefined
}

/** Opens the code editor's own search. Returns false if there is no editor. */
export function openEditorFind(): boolean {
  registered?.focus()
  const action = registered?.getAction('actions.find')
  void action?.run()
  return Boolean(action)
}
