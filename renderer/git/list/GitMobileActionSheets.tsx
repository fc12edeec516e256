import { createContext, type ReactNode, useMemo, useState } from 'react'
import type { GitFileChange } from '../../contracts/records/git/gitStatus.ts'
import { SheetMenuList } from '../../frame/controls/menu/SheetMenuList.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { splitDirAndBasename } from '../../frame/util/paths.ts'
import { useCoarseInput, useCompactLayout } from '../../runtime/values/viewport.ts'
import type { Review } from '../reviewTarget.ts'
import { type RowAction, fileRowActions, groupActions } from './rowActions.tsx'

type Sheets = {
  openFileMenu: (file: GitFileChange) => unknown
  openGroupMenu: (group: { title: string; staged: boolean; files: readonly GitFileChange[] }) => unknown
}

/** Present where the list is for fingers. */
export const GitMobileActionSheetContext = createContext<Sheets | null>(null)

/** What a pointer finds by hovering over a row, a finger gets by resting on it, on phones and tablets. */
export function GitMobileActionSheets({ review, children }: { review: Review; children: ReactNode }) {
  const isCompact = useCompactLayout()
  const isTouch = useCoarseInput()
  const [sheet, setSheet] = useState({ isOpen: false, label: '', actions: (): RowAction[] => [] })
  const sheets = useMemo<Sheets>(
    () => ({
      openFileMenu: (file) =>
        fileRowActions(review, file).length > 0 &&
        setSheet({
          isOpen: true,
          label: splitDirAndBasename(file.path).basename,
          actions: () => fileRowActions(review, file),
        }),
      openGroupMenu: ({ title, staged, files }) =>
        groupActions(review, staged, files).length > 0 &&
        setSheet({ isOpen: true, label: title, actions: () => groupActions(review, staged, files) }),
    }),
    [review],
  )
  const close = () => setSheet({ ...sheet, isOpen: false })

  function choose(id: string): void {
    close()
    void sheet
      .actions()
      .find((action) => action.id === id)
      ?.run()
  }

  return (
    <GitMobileActionSheetContext value={isCompact || isTouch ? sheets : null}>
      {children}
      <MobileSheet isOpen={sheet.isOpen} label={sheet.label} onClose={close}>
        <div className="m-sheet-head">{sheet.label}</div>
        <SheetMenuList entries={dangerousLast(sheet.actions())} onChoose={choose} />
      </MobileSheet>
    </GitMobileActionSheetContext>
  )
}

/** Beside a row the order is that of its buttons. Under a finger, what can't be undone keeps away from the rest. */
const dangerousLast = (actions: RowAction[]) => [
  ...actions.filter(({ variant }) => variant !== 'danger'),
  ...actions.filter(({ variant }) => variant === 'danger'),
]
