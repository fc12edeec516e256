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

/**
 * Opens the actions of a row as a sheet. Null unless the layout is compact or the device has a touch screen.
 */
export const GitMobileActionSheetContext = createContext<Sheets | null>(null)

/** On phones and tablets, a long press on a row opens the actions that a mouse finds by hovering. */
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

/** Buttons in a row keep their order. In a sheet, destructive actions come last, away from the others. */
const dangerousLast = (actions: RowAction[]) => [
  ...actions.filter(({ variant }) => variant !== 'danger'),
  ...actions.filter(({ variant }) => variant === 'danger'),
]
