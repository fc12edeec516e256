import type { editor } from 'monaco-editor/editor'

let registered: editor.ICodeEditor | undefined

/** The last registration wins: editors register again whenever they get the focus. */
export function registerEditorFind(codeEditor: editor.ICodeEditor): void {
  registered = codeEditor
}

export function unregisterEditorFind(codeEditor: editor.ICodeEditor): void {
  if (registered === codeEditor) registered = undefined
}

/** Opens the code editor's own find. False when there is no editor. */
export function openEditorFind(): boolean {
  registered?.focus()
  const action = registered?.getAction('actions.find')
  void action?.run()
  return Boolean(action)
}
