import { editor, Range } from 'monaco-editor/editor'
import type { LineRange } from '../../state/files/conflictMarkers.ts'

/**
 * Calls `draw` now, and after changes of the text at most once per frame. Returns a function that stops this.
 */
export function followModel(model: editor.ITextModel, draw: () => void): () => void {
  let frame: number | undefined
  const changes = model.onDidChangeContent(() => {
    frame ??= requestAnimationFrame(() => {
      frame = undefined
      if (!model.isDisposed()) draw()
    })
  })
  draw()
  return () => {
    changes.dispose()
    if (frame !== undefined) cancelAnimationFrame(frame)
  }
}

export type LineLook = { line?: string; rail?: string; text?: string }

/** Marks the lines of a range. Returns an empty list for an empty range. */
export function markLines(
  { start, end }: LineRange,
  { line, rail, text }: LineLook,
): editor.IModelDeltaDecoration[] {
  const options = {
    isWholeLine: true,
    stickiness: editor.TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges,
    className: line ?? null,
    linesDecorationsClassName: rail ?? null,
    inlineClassName: text ?? null,
  }
  return end < start ? [] : [{ range: new Range(start, 1, end, 1), options }]
}

export const oneLine = (line: number): LineRange => ({ start: line, end: line })
