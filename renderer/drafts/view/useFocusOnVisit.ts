import { type RefObject, useEffect, useRef } from 'react'
import type { ComposerInputHandle } from '../../composer/types.ts'
import { whenFocusable } from '../../frame/util/whenFocusable.ts'
import { useIsWorkspaceCovered } from '../../shell/overlays/useOverlayStack.ts'
import { useAppStore } from '../../state/app/store.ts'

/**
 * Focuses the composer when the user opens a new thread. This also works if the view is already visible, or
 * hidden below a page or dialog that is about to close. The draft in a pane is focused only once. Returns a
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
