/*
 * Builds pages and rows that look alike in two surfaces. The context tells each part whether it is
 * in a sheet, where it renders plain buttons, or in a menu, where it renders HeroUI items. It also
 * provides the function that closes the surface, which action rows call and switch rows don't.
 */
import { Menu } from '@heroui/react/menu'
import { MenuItem } from '@heroui/react/menu-item'
import { MenuSection } from '@heroui/react/menu-section'
import { createContext, type ReactNode, use } from 'react'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { ComposerSwitch } from './ComposerSwitch.tsx'

/* Rows for the pages of the add menu. They render as menu items or, on a phone, as rows of a sheet. */

export const MenuSurfaceContext = createContext<{ isSheet: boolean; close: () => void }>({
  isSheet: false,
  close: () => undefined,
})

/**
 * `emptyNote` may be `false` so that callers can write `isEmpty && note`.
 */
type PageProps = { label: string; emptyNote?: string | false; caption?: string; children: ReactNode }

export function MenuPage({ label, emptyNote, caption, children }: PageProps) {
  const { isSheet } = use(MenuSurfaceContext)
  const note = (text: string) => (
    <p className={`py-2 text-xs text-muted ${isSheet ? 'px-4' : 'max-w-72 px-3'}`}>{text}</p>
  )
  return (
    <>
      {emptyNote && note(emptyNote)}
      {isSheet ? (
        <div role="group" aria-label={label} className="m-sheet-list">
          {children}
        </div>
      ) : (
        <Menu aria-label={label}>{children}</Menu>
      )}
      {caption && <div className="border-t border-separator">{note(caption)}</div>}
    </>
  )
}

type RowProps = { id: string; icon?: ReactNode; label: string; detail?: string; isDisabled?: boolean }

export function ActionRow({
  isBusy,
  staysOpen,
  onAction,
  ...row
}: RowProps & { isBusy?: boolean; staysOpen?: boolean; onAction: () => void }) {
  const { isSheet, close } = use(MenuSurfaceContext)
  const isDisabled = row.isDisabled === true || isBusy
  // Closes the surface before the action runs, so that whatever the action opens comes after the
  // menu is gone. Rows with `staysOpen` skip this, for instance to keep their loader visible.
  function handleAction(): void {
    if (!staysOpen) close()
    onAction()
  }
  const content = <RowContent {...row}>{isBusy && <PixelLoader size="sm" />}</RowContent>
  // The menu item never closes the menu by itself, because `handleAction` decides that for both
  // surfaces.
  return isSheet ? (
    <button
      type="button"
      className="m-sheet-action"
      disabled={isDisabled}
      aria-busy={isBusy}
      onClick={handleAction}
    >
      {content}
    </button>
  ) : (
    <MenuItem
      id={row.id}
      textValue={row.label}
      isDisabled={isDisabled}
      shouldCloseOnSelect={false}
      onAction={handleAction}
    >
      {content}
    </MenuItem>
  )
}

/** Without `onToggle`, only shows the state. */
export function SwitchRow({
  isOn,
  onToggle,
  tip,
  ...row
}: RowProps & { isOn: boolean; tip?: ReactNode; onToggle?: (isOn: boolean) => void }) {
  const { isSheet } = use(MenuSurfaceContext)
  // A row can be read-only for two reasons: it is disabled for now, or it has no handler at all.
  // Both block input, but only the second counts as static below.
  const readOnly = row.isDisabled === true || !onToggle
  const content = (
    <RowContent {...row}>
      {tip}
      <ComposerSwitch checked={isOn} readOnly={readOnly} />
    </RowContent>
  )
  // The attribute must be absent rather than `false`, because React would render
  // `data-static="false"` and the style would still match. Static rows keep full opacity, while
  // rows disabled for now may look dimmed.
  const look = {
    'data-static': !onToggle || undefined,
    className: `${isSheet ? 'm-sheet-action' : ''} data-static:opacity-100`,
  }
  // In a menu, each switch is a section of its own with at most one selected key, so rows can't
  // affect each other. If the row is on, choosing it yields an empty set and thus
  // `onToggle(false)`. The value `'all'` is a string without `has`, so it is ruled out first.
  return isSheet ? (
    <button
      {...look}
      type="button"
      aria-label={row.label}
      aria-pressed={isOn}
      disabled={readOnly}
      onClick={() => onToggle?.(!isOn)}
    >
      {content}
    </button>
  ) : (
    <MenuSection
      selectionMode="multiple"
      selectedKeys={isOn ? [row.id] : []}
      onSelectionChange={(keys) => keys !== 'all' && onToggle?.(keys.has(row.id))}
    >
      <MenuItem
        {...look}
        id={row.id}
        textValue={row.label}
        aria-label={row.label}
        isDisabled={readOnly}
        shouldCloseOnSelect={false}
      >
        {content}
      </MenuItem>
    </MenuSection>
  )
}

export function RowContent({
  icon,
  label,
  detail,
  children,
}: Pick<RowProps, 'icon' | 'label' | 'detail'> & { children?: ReactNode }) {
  const { isSheet } = use(MenuSurfaceContext)
  return (
    <>
      {icon && <span className={isSheet ? 'm-sheet-icon' : 'menu-row__icon'}>{icon}</span>}
      <span className="menu-row__text flex-1 pe-2">
        <span className="menu-row__label">{label}</span>
        {detail && <span className="menu-row__description">{detail}</span>}
      </span>
      {children}
    </>
  )
}
