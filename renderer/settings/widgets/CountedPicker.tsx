/*
 * Renders a button with a count such as "3 / 5" and the menu that it opens. The component stores
 * nothing: the caller owns the open state and the selection, and passes the entries as children.
 * isOpen and onOpenChange go on to ResponsiveMenuSurface through the rest object surface.
 */
import type { ReactNode } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { SETTINGS_HEADING_CLASS } from '../../frame/controls/SettingsForm.tsx'

type Props = {
  label: string
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  visibleCount: number
  totalCount: number
  /**
   * The picker knows only the counts, so the caller decides which entries these two actions
   * affect.
   */
  onShowAll: () => void
  onHideAll: () => void
  /** A search field for the entries, at the top of the menu. */
  search?: ReactNode
  /**
   * A falsy value renders no paragraph, so a caller can pass a condition joined to a text with &&.
   */
  note?: ReactNode
  children: ReactNode
}

/** A button that shows how many entries of a list are visible, with a menu to select them. */
export function CountedPicker({
  label,
  visibleCount,
  totalCount,
  onShowAll,
  onHideAll,
  search,
  note,
  children,
  ...surface
}: Props) {
  const counts = `${visibleCount} / ${totalCount}`
  // On mobile, pressing the button opens the menu through onOpenChange. Otherwise the handler does
  // nothing, and opening is up to the surface.
  const { mobile } = useResponsiveMenuMode()
  return (
    <ResponsiveMenuSurface
      {...surface}
      label={label}
      placement="bottom end"
      contentClassName="w-72 max-w-[calc(100vw-2rem)]"
      dialogClassName="flex max-h-112 flex-col p-0"
      trigger={
        <Button
          variant="secondary"
          aria-label={`${label}: ${counts}`}
          className="min-w-18 tabular-nums"
          isDisabled={totalCount === 0}
          onPress={() => mobile && surface.onOpenChange(true)}
        >
          {counts}
        </Button>
      }
    >
      {search}
      <div className="flex shrink-0 items-center ps-3 pe-1 pt-1 text-muted">
        <span className={`flex-1 ${SETTINGS_HEADING_CLASS}`}>
          {t('{visibleCount} of {totalCount} shown', { visibleCount, totalCount })}
        </span>
        <Button size="sm" variant="ghost" onPress={onShowAll}>
          {t('Show all')}
        </Button>
        <span aria-hidden>·</span>
        <Button size="sm" variant="ghost" onPress={onHideAll}>
          {t('Hide all')}
        </Button>
      </div>
      {note && <p className="shrink-0 px-3 pb-1 text-xs text-muted">{note}</p>}
      {children}
    </ResponsiveMenuSurface>
  )
}

/**
 * The negative offset draws the focus outline inside the row, where a scrolling list doesn't clip
 * it.
 */
export const PICKER_OPTION_CLASS =
  'group flex min-h-row w-full shrink-0 items-center gap-2 rounded-md px-2 text-start -outline-offset-2 outline-focus select-none hover:bg-default focus-visible:outline-2'
