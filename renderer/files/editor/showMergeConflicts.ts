/*
 * Finds the conflict markers in a model's text, colors their sections and puts buttons above each
 * conflict. Every draw stores the parsed conflicts in `shown`, from which the lens provider and
 * the commands read them. A button passes only the model's URI and the conflict's index, and its
 * command replaces that conflict in the text. This edit changes the model, so the marks and
 * buttons are then drawn anew.
 */
import { editor, Emitter, languages, Range } from 'monaco-editor/editor'
import { i18n } from '../../frame/text/i18n.ts'
import { msg, t } from '../../frame/text/t.ts'
import {
  type ConflictRegion,
  type LineRange,
  parseConflictMarkers,
} from '../../state/files/conflictMarkers.ts'
import { followModel, markLines, oneLine } from './modelMarks.ts'

/**
 * The order of `sides` is the order of the kept lines, so "both" puts the current ones first.
 * Lines of the common base are in no choice and are dropped by each.
 */
const CHOICES = [
  {
    id: 'current',
    command: 'quorvane.mergeConflict.acceptCurrent',
    title: msg('Accept current'),
    sides: ['currentRange'],
  },
  {
    id: 'incoming',
    command: 'quorvane.mergeConflict.acceptIncoming',
    title: msg('Accept incoming'),
    sides: ['incomingRange'],
  },
  {
    id: 'both',
    command: 'quorvane.mergeConflict.acceptBoth',
    title: msg('Accept both'),
    sides: ['currentRange', 'incomingRange'],
  },
] as const

/** The editor and the latest conflicts of each visible file, keyed by the URI of its text model. */
const shown = new Map<string, { codeEditor: editor.ICodeEditor; blocks: ConflictRegion[] }>()
/**
 * Set by the first call and then kept. The commands and the provider apply to all editors, so
 * registering them again would show each button twice.
 */
let lensChanges: (() => void) | undefined

/**
 * Highlights both sides of each merge conflict, and offers to keep either or both. Returns a function that
 * removes this.
 */
export function showMergeConflicts(codeEditor: editor.ICodeEditor, model: editor.ITextModel): () => void {
  const renewLenses = (lensChanges ??= registerMergeConflictLenses())
  const uri = model.uri.toString()
  const marks = codeEditor.createDecorationsCollection()
  const stopFollowing = followModel(model, () => {
    const blocks = parseConflictMarkers(model.getValue())
    // Read this before the entry is replaced. When the last conflict disappears, `blocks` is
    // empty, but the lenses must be renewed once more to remove the old buttons.
    const hadBlocks = Boolean(shown.get(uri)?.blocks.length)
    shown.set(uri, { codeEditor, blocks })
    marks.set(blocks.flatMap(buildMergeConflictDecorations))
    if (hadBlocks || blocks.length > 0) renewLenses()
  })
  return () => {
    stopFollowing()
    marks.clear()
    // Another editor may have taken over the entry for the same model, and its buttons still need
    // it.
    if (shown.get(uri)?.codeEditor === codeEditor) shown.delete(uri)
  }
}

function buildMergeConflictDecorations(block: ConflictRegion): editor.IModelDeltaDecoration[] {
  const current = 'xv-merge-rail-current'
  const incoming = 'xv-merge-rail-incoming'
  const text = 'xv-merge-marker-text'
  const base = { start: block.baseHeaderLine ?? block.separatorLine, end: block.separatorLine - 1 }
  return [
    markLines(oneLine(block.currentHeaderLine), { line: 'xv-merge-current-header', rail: current, text }),
    markLines(block.currentRange, { line: 'xv-merge-current', rail: current }),
    markLines(base, { line: 'xv-merge-base', text: 'xv-merge-base-text' }),
    markLines(oneLine(block.separatorLine), { line: 'xv-merge-separator' }),
    markLines(block.incomingRange, { line: 'xv-merge-incoming', rail: incoming }),
    markLines(oneLine(block.incomingFooterLine), { line: 'xv-merge-incoming-footer', rail: incoming, text }),
  ].flat()
}

function registerMergeConflictLenses(): () => void {
  for (const { command, sides } of CHOICES) {
    editor.registerCommand(command, (_services, uri: string, index: number) => {
      // Looks up the conflict when the button is pressed, not when it was made. An index that no
      // longer exists does nothing.
      const entry = shown.get(uri)
      const block = entry?.blocks[index]
      if (block)
        applyMergeConflictChoice(
          entry.codeEditor,
          block,
          sides.map((side) => block[side]),
        )
    })
  }
  const changes = new Emitter<languages.CodeLensProvider>()
  const provider: languages.CodeLensProvider = {
    onDidChange: changes.event,
    provideCodeLenses(model) {
      const uri = model.uri.toString()
      const lenses = (shown.get(uri)?.blocks ?? []).flatMap(({ currentHeaderLine: line }, index) =>
        CHOICES.map(({ id, command, title }) => ({
          id: `xv-merge-${index}-${id}`,
          range: new Range(line, 1, line, 1),
          command: { id: command, title: t(title), arguments: [uri, index] },
        })),
      )
      return { lenses, dispose() {} }
    },
  }
  languages.registerCodeLensProvider('*', provider)
  const renew = () => changes.fire(provider)
  // The titles are translated when lenses are provided, so a change of language must request them
  // again.
  i18n.on('change', renew)
  return renew
}

/** Replaces a conflict with the selected lines. The user can undo this in one step. */
function applyMergeConflictChoice(
  codeEditor: editor.ICodeEditor,
  { fullRange }: ConflictRegion,
  kept: LineRange[],
): void {
  const model = codeEditor.getModel()
  if (!model) return
  // Line numbers start at 1 and include the end: 3 to 4 becomes `slice(2, 4)`, and an empty range
  // of 3 to 2 becomes `slice(2, 2)`, which keeps nothing.
  const lines = model.getLinesContent()
  const text = kept
    .flatMap(({ start, end }) => lines.slice(start - 1, end).map((line) => `${line}\n`))
    .join('')
  // Ends at the start of the next line, to include the last line break, because each kept line
  // brings its own. If the conflict ends on the last line, there is no next one, and
  // `validateRange` moves the end back into the text.
  const range = model.validateRange(new Range(fullRange.start, 1, fullRange.end + 1, 1))
  // Without the stops before and after, undo could also take back neighboring typing.
  codeEditor.pushUndoStop()
  codeEditor.executeEdits('merge-conflict', [{ range, text, forceMoveMarkers: true }])
  codeEditor.pushUndoStop()
}
