/*
 * Draws a diff into the editor: decorations for added lines, and view zones for deleted ones,
 * which have no line in the model. Each draw computes the changes from the current text and
 * replaces all marks and zones of the previous draw.
 */
import type { editor } from 'monaco-editor/editor'
import { followGitChanges } from './gitChangeMarks.ts'
import { followModel, markLines, oneLine } from './modelMarks.ts'

/**
 * Marks the lines that a diff added, and shows the deleted ones in their places. Returns a function that
 * removes the marks.
 */
export function showGitChanges(
  codeEditor: editor.ICodeEditor,
  model: editor.ITextModel,
  diff: string,
): () => void {
  const changesOf = followGitChanges(diff, model.getValue())
  const marks = codeEditor.createDecorationsCollection()
  let zoneIds: string[] = []
  const setZones = (zones: editor.IViewZone[]) =>
    codeEditor.changeViewZones((accessor) => {
      // Zones are replaced as a whole, so the previous ones must go first. An empty list thus
      // removes them all.
      for (const id of zoneIds) accessor.removeZone(id)
      zoneIds = zones.map((zone) => accessor.addZone(zone))
    })

  const stopFollowing = followModel(model, () => {
    const { addedLines, deletedZones } = changesOf(model.getValue())
    marks.set([
      ...addedLines.flatMap((line) =>
        markLines(oneLine(line), { line: 'xv-git-add-line', rail: 'xv-git-add-rail' }),
      ),
      ...deletedZones.flatMap(({ afterLineNumber }) =>
        markLines(oneLine(afterLineNumber + 1), { rail: 'xv-git-delete-rail' }),
      ),
    ])
    setZones(
      deletedZones.map(({ afterLineNumber, lines }) => ({
        afterLineNumber,
        heightInLines: lines.length,
        suppressMouseDown: true,
        domNode: element('div', 'xv-git-delete-zone', lines.map(deletedLine)),
        marginDomNode: element('div', 'xv-git-delete-zone-margin', []),
      })),
    )
  })
  return () => {
    // Stop first, so that a pending frame can't draw the marks again after they are cleared.
    stopFollowing()
    marks.clear()
    setZones([])
  }
}

function deletedLine(text: string): HTMLElement {
  return element('div', 'xv-git-delete-zone-line', [
    element('span', 'xv-git-delete-zone-marker', ['-']),
    text || ' ',
  ])
}

function element(tag: string, className: string, children: (Node | string)[]): HTMLElement {
  const node = Object.assign(document.createElement(tag), { className })
  // Strings become text nodes, so deleted HTML appears as source text.
  for (const child of children) node.append(child)
  return node
}
