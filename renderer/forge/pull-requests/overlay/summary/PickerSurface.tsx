/*
 * Lays out a searchable picker whose state belongs to the caller: the open flag and the query come
 * in as props, and changes go back out through the callbacks. The list isn't filtered here, so the
 * caller must pass rows that already match the query as `children`. One mobile flag decides the
 * trigger's handler, the padding, the list's height, the focus and the Done button.
 */
import { type ReactElement, type ReactNode, cloneElement } from 'react'
import { Button } from '../../../../frame/controls/Button.tsx'
import { ResponsiveMenuSurface } from '../../../../frame/controls/ResponsiveMenuSurface.tsx'
import { SearchField } from '../../../../frame/controls/SearchField.tsx'
import { useResponsiveMenuMode } from '../../../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../../../frame/text/t.ts'

type Props = {
  label: string
  searchLabel: string
  /**
   * On mobile this element is cloned with a new `onPress`, which replaces one that it already has.
   */
  trigger: ReactElement<{ onPress?: () => void }>
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  query: string
  onQueryChange: (query: string) => void
  /** Whether the forge has returned only a part of the list. */
  isTruncated: boolean
  /**
   * Placed above the search field and outside the scrolling list, so it stays in view while the
   * rows scroll.
   */
  notice?: ReactNode
  children: ReactNode
}

/** A searchable list, shown as a popover or, on a phone, as a sheet. */
export function PickerSurface({ label, searchLabel, trigger, query, onQueryChange, ...props }: Props) {
  const { mobile } = useResponsiveMenuMode()
  const { isOpen, onOpenChange, isTruncated, notice, children } = props
  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={onOpenChange}
      label={label}
      placement="bottom end"
      contentClassName="w-64"
      trigger={mobile ? cloneElement(trigger, { onPress: () => onOpenChange(true) }) : trigger}
    >
      <div className={`flex min-h-0 flex-col gap-2 ${mobile ? 'px-4 pb-4' : ''}`}>
        {notice}
        <SearchField autoFocus={!mobile} label={searchLabel} value={query} onChange={onQueryChange} />
        <div className={`overflow-y-auto ${mobile ? 'max-h-[45dvh]' : 'max-h-60'}`}>{children}</div>
        {isTruncated && <p className="text-xs text-muted">{t('There are more. Search to find them.')}</p>}
        {mobile && (
          <Button fullWidth onPress={() => onOpenChange(false)}>
            {t('Done')}
          </Button>
        )}
      </div>
    </ResponsiveMenuSurface>
  )
}

/**
 * Meant for rows that are buttons, because the `disabled:` style needs an element that can be
 * disabled.
 */
export const PICKER_ROW =
  'flex min-h-row w-full items-center gap-2 rounded-md px-2 py-1 text-left text-sm outline-focus hover:bg-default focus-visible:outline-2 disabled:opacity-45'
