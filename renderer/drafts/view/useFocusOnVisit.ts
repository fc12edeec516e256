import { type RefObject, useEffect, useRef } from 'react'
import type { ComposerInputHandle } from '../../composer/types.ts'
import { useIsWorkspaceCovered } from '../../shell/overlays/useOverlayStack.ts'
import { useAppStore } from '../../state/app/store.ts'

/**
 * Who asks for a new thread wants to write, also where its view stands already, or comes up under a page that is about to
 * close. A pane's draft is asked for only once.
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
