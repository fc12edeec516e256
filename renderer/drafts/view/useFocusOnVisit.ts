import { type RefObject, useEffect, useRef } from 'react'
import type { ComposerInputHandle } from '../../composer/types.ts'
import { whenFocusable } from '../../frame/util/whenFocusable.ts'
import { useIsWorkspaceCovered } from '../../shell/overlays/useOverlayStack.ts'
import { useAppStore } from '../../state/app/store.ts'

/**
 * Focuses the composer whenever the user opens a new thread, even if this view was already visible. If a page
 * or dialog covers the view, waits until that has closed. The draft in a pane is focused only once. Returns a
 * ref for the element that contains the editor.
 */
export function useFocusOnVisit(
  editor: RefObject<ComposerInputHandle | null>,
  takesFocus: boolean,
): RefObject<HTMLDivElement | null> {
  const visit = useAppStore(({ view, draftVisit }) => (view.kind === 'draft' ? draftVisit : 0))
  const isCovered = useIsWorkspaceCovered()
  const root = useRef<HTMLDivElement>(null)
  const seen = useRef<number>(undefined)
  useEffect(() => {
    if (!takesFocus || isCovered || seen.current === visit || !root.current) return
    return whenFocusable(root.current, () => {
      seen.current = visit
      editor.current?.focus()
    })
  }, [editor, takesFocus, isCovered, visit])
  return root
}
