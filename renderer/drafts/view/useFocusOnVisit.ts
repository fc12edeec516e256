import { type RefObject, useEffect, useRef } from 'react'
import type { ComposerInputHandle } from '../../composer/types.ts'
import { useIsWorkspaceCovered } from '../../shell/overlays/useOverlayStack.ts'
import { useAppStore } from '../../state/app/store.ts'

/**
 * Focuses the composer when the user opens a new thread. This also works if the view is already visible, or
 * hidden below a page that is about to close. The draft in a pane is focused only once.
 */
export function useFocusOnVisit(editor: RefObject<ComposerInputHandle | null>, takesFocus: boolean): void {
  const visit = useAppStore(({ view, draftVisit }) => (view.kind === 'draft' ? draftVisit : 0))
  const isCovered = useIsWorkspaceCovered()
  const seen = useRef<number>(undefined)
  useEffect(() => {
    if (!takesFocus || isCovered || seen.current === visit) return
    seen.current = visit
    editor.current?.focus()
  }, [editor, takesFocus, isCovered, visit])
}
