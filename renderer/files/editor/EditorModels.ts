import { editor, Range, Uri } from 'monaco-editor/editor'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { editorLanguageForPath } from './editorLanguages.ts'
import { fileUriForLocationPath } from './fileUris.ts'

type OpenModel = {
  model: editor.ITextModel
  /**
   * The text that was last copied from the file's buffer into the model, or back. Compare with this and not
   * with `model.getValue()`, because the model converts mixed line endings.
   */
  text: string
  view?: editor.ICodeEditorViewState | null
}

/**
 * Keeps one model for each open file, so that undo history, cursor and scroll position survive a tab change.
 */
export class EditorModels {
  readonly #open = new Map<string, OpenModel>()
  readonly #editor: editor.ICodeEditor
  readonly #location: ProjectLocation
  readonly #onEdit: (path: string, text: string) => void
  #shown: OpenModel | undefined
  #isLoading = false

  constructor(
    codeEditor: editor.ICodeEditor,
    location: ProjectLocation,
    onEdit: (path: string, text: string) => void,
  ) {
    this.#editor = codeEditor
    this.#location = location
    this.#onEdit = onEdit
  }

  show(path: string, text: string): editor.ITextModel {
    const open = this.#open.get(path) ?? this.#create(path, text)
    if (open === this.#shown && open.text === text) return open.model
    if (this.#shown) this.#shown.view = this.#editor.saveViewState()
    if (open.text !== text) {
      this.#isLoading = true
      this.#replaceText(open, text)
      this.#isLoading = false
    }
    this.#shown = open
    this.#editor.setModel(open.model)
    this.#editor.restoreViewState(open.view ?? null)
    return open.model
  }

  keepOnly(paths: readonly string[]): void {
    for (const [path, open] of this.#open) {
      if (paths.includes(path)) continue
      this.#open.delete(path)
      if (open === this.#shown) this.#shown = undefined
      open.model.dispose()
    }
  }

  /**
   * Replaces the text as an edit, so that the user can still undo earlier changes. An edit can't change the
   * file's line endings; in that case, the text is set anew, which clears the undo history.
   */
  #replaceText(open: OpenModel, text: string): void {
    const { model } = open
    open.text = text
    if (!model.canUndo() || text.includes('\r\n') !== (model.getEOL() === '\r\n')) {
      model.setValue(text)
      return this.#chooseLineEnds(model, text)
    }
    const selections = open === this.#shown ? this.#editor.getSelections() : null
    model.pushStackElement()
    model.pushEditOperations(selections, [changedLines(model, text)], () => selections)
    model.pushStackElement()
  }

  /**
   * Uses Unix line endings for a text without a line break, unless the file is on Windows. The editor would
   * use those of the user's device, which could break scripts on the host.
   */
  #chooseLineEnds(model: editor.ITextModel, text: string): void {
    if (this.#location.kind !== 'windows' && !text.includes('\n')) model.setEOL(editor.EndOfLineSequence.LF)
  }

  #create(path: string, text: string): OpenModel {
    const uri = Uri.parse(fileUriForLocationPath(this.#location, path))
    // Another model may already have this URI: the file may be open with its relative and absolute path, or
    // in an editor that is closing.
    const ownUri = editor.getModel(uri) ? uri.with({ fragment: crypto.randomUUID() }) : uri
    const open: OpenModel = { model: editor.createModel(text, editorLanguageForPath(path), ownUri), text }
    this.#chooseLineEnds(open.model, text)
    open.model.onDidChangeContent(() => {
      if (!this.#isLoading) this.#onEdit(path, (open.text = open.model.getValue()))
    })
    this.#open.set(path, open)
    return open
  }
}

/**
 * Returns an edit of only the changed lines. The undo history stores everything that an edit replaces, which
 * would be too much for a growing log file.
 */
function changedLines(model: editor.ITextModel, text: string): editor.IIdentifiedSingleEditOperation {
  const before = model.getLinesContent()
  const after = text.split(/\r\n|\r|\n/)
  const most = Math.min(before.length, after.length) - 1
  let above = 0
  while (above < most && before[above] === after[above]) above++
  let below = 0
  while (above + below < most && before.at(-1 - below) === after.at(-1 - below)) below++
  const last = before.length - below
  return {
    range: new Range(above + 1, 1, last, model.getLineMaxColumn(last)),
    text: after.slice(above, after.length - below).join('\n'),
  }
}
