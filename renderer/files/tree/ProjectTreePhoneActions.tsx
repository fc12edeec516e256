/*
 * Puts the file tree's search button and, if entries can be created, an add button into the bottom
 * bar of a phone's page. The parent owns the search state, while this component keeps only whether
 * the add menu is open and whether the keyboard has been visible during the search.
 */
import { Plus, Search, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { ResponsiveContextMenu } from '../../frame/controls/menu/ResponsiveContextMenu.tsx'
import { t } from '../../frame/text/t.ts'
import { MobileCircleButton, MobilePageBottomActions } from '../../shell/phone/pageSlots.tsx'
import { useKeyboardVisibilityOffset } from '../../shell/phone/useKeyboardOffset.ts'
import { newEntryItems } from './treeMenu.tsx'

type Props = {
  isSearching: boolean
  onOpenSearch: () => void
  onCloseSearch: () => void
  /** Creates a new file or folder. Undefined on a device with read-only access. */
  onAction: ((id: string) => void) | undefined
}

export function ProjectTreePhoneActions({ isSearching, onOpenSearch, onCloseSearch, onAction }: Props) {
  // The menu has no open flag of its own here. It gets a position while this is true and undefined
  // otherwise.
  const [isAdding, setAdding] = useState(false)
  const hasKeyboard = useKeyboardVisibilityOffset() > 0
  const hadKeyboard = useRef(false)
  // Close the search when the user closes the keyboard.
  useEffect(() => {
    // A search starts before the keyboard has appeared, so a missing keyboard alone must not close
    // it. The previous value has to be read before the next line replaces it: not visible,
    // visible, then not visible closes the search.
    if (isSearching && hadKeyboard.current && !hasKeyboard) onCloseSearch()
    hadKeyboard.current = isSearching && hasKeyboard
  }, [isSearching, hasKeyboard, onCloseSearch])
  return (
    <>
      <MobilePageBottomActions side="left">
        <MobileCircleButton
          aria-label={t(isSearching ? 'Close search' : 'Search files')}
          onPress={isSearching ? onCloseSearch : onOpenSearch}
        >
          {isSearching ? <X /> : <Search />}
        </MobileCircleButton>
      </MobilePageBottomActions>
      {onAction && (
        <>
          <MobilePageBottomActions side="right">
            <MobileCircleButton aria-label={t('New file or folder')} onPress={() => setAdding(true)}>
              <Plus />
            </MobileCircleButton>
          </MobilePageBottomActions>
          <ResponsiveContextMenu
            position={isAdding ? { x: 0, y: 0 } : undefined}
            label={t('New file or folder')}
            items={newEntryItems()}
            onAction={onAction}
            onClose={() => setAdding(false)}
          />
        </>
      )}
    </>
  )
}
