/*
 * Shows one list of actions in two forms, chosen by the responsive menu mode: a popover menu or a
 * sheet of buttons. Empty sections are dropped first, then both forms draw the same sections and
 * use `isBlocked` to decide which items can't be chosen. The popover leaves opening and closing to
 * `MenuTrigger`, whereas the sheet holds its own open state and attaches itself to the trigger.
 * Check marks are controlled by the caller, since a selection only calls `onSelect`.
 */
import { Menu } from '@heroui/react/menu'
import { MenuItem } from '@heroui/react/menu-item'
import { MenuSection } from '@heroui/react/menu-section'
import { Separator } from '@heroui/react/separator'
import { Check } from 'lucide-react'
import {
  cloneElement,
  type ComponentProps,
  Fragment,
  type ReactElement,
  type ReactNode,
  useState,
} from 'react'
import { Header, MenuTrigger, Popover } from 'react-aria-components/Menu'
import { MobileSheet } from '../../../frame/controls/sheet/MobileSheet.tsx'
import { useResponsiveMenuMode } from '../../../frame/controls/useResponsiveMenuMode.ts'

export type ActionMenuItem = {
  /**
   * Serves as the React key and as the menu key. Keep it unique across all sections, because the
   * popover's blocked keys form one list for the whole menu.
   */
  id: string
  label: string
  /**
   * Shown and read by screen readers instead of the label. Users who type in the menu still find the item by
   * its label.
   */
  labelContent?: ReactNode
  icon?: ReactNode
  /** Set for options that can be selected. */
  checked?: boolean
  danger?: boolean
  disabled?: boolean
  /** Why the action isn't available now. */
  reason?: string | undefined
  /** Keeps the menu open after a selection. */
  keepOpen?: boolean
  /**
   * Must update the caller's state for an item with `checked`, because the menu only displays the
   * value it is given.
   */
  onSelect: () => void
}

/**
 * Without a `title`, the section is announced with the label of the whole menu.
 */
export type ActionMenuSection = { id: string; title?: string; items: readonly ActionMenuItem[] }

type Props = {
  label: string
  sections: readonly ActionMenuSection[]
  /** A `Button` or `IconButton` of the app. */
  trigger: ReactElement<{ onPress?: () => void }>
  /**
   * This and `menuClassName` affect only the popover. The sheet ignores them.
   */
  placement?: ComponentProps<typeof Popover>['placement']
  menuClassName?: string
}

/** A menu, shown as a popover or, on phones and tablets, as a bottom sheet. */
export function ResponsiveActionMenu({ sections, ...props }: Props) {
  const { mobile } = useResponsiveMenuMode()
  // Separators are drawn before each section but the first, so an empty section left in the list
  // would produce a stray line or a heading with nothing below it.
  const filled = sections.filter(({ items }) => items.length > 0)
  return mobile ? (
    <ActionSheet {...props} sections={filled} />
  ) : (
    <ActionPopover {...props} sections={filled} />
  )
}

/**
 * A section becomes selectable as soon as one of its items defines `checked`, even as false. For
 * items a (true), b (false) and c (undefined), `selectedKeys` is just a, and c shows no space for
 * a check mark.
 */
function ActionPopover({ label, sections, trigger, placement = 'bottom end', menuClassName = '' }: Props) {
  const blocked = sections.flatMap(({ items }) => items.filter(isBlocked).map(({ id }) => id))
  return (
    <MenuTrigger>
      {trigger}
      <Popover placement={placement} offset={4} className={`menu-popover ${menuClassName}`}>
        <Menu aria-label={label} disabledKeys={blocked} className="outline-none">
          {sections.map((section, index) => (
            <Fragment key={section.id}>
              {index > 0 && <Separator />}
              <MenuSection
                aria-label={section.title ?? label}
                {...(section.items.some(({ checked }) => checked !== undefined) && {
                  selectionMode: 'multiple' as const,
                  selectedKeys: section.items.flatMap(({ id, checked }) => (checked ? id : [])),
                })}
              >
                {section.title && (
                  <Header className="px-2 pt-1.5 pb-0.5 text-xs font-medium text-muted">
                    {section.title}
                  </Header>
                )}
                {section.items.map(menuItem)}
              </MenuSection>
            </Fragment>
          ))}
        </Menu>
      </Popover>
    </MenuTrigger>
  )
}

/**
 * An unchecked option still renders its check mark, but invisibly, so the row's layout doesn't
 * shift when it is toggled.
 */
const menuItem = (item: ActionMenuItem) => (
  <MenuItem
    key={item.id}
    id={item.id}
    textValue={item.label}
    variant={item.danger ? 'danger' : 'default'}
    data-variant={item.danger ? 'danger' : undefined}
    shouldCloseOnSelect={!item.keepOpen}
    onAction={item.onSelect}
  >
    {item.icon && <span className="menu-row__icon">{item.icon}</span>}
    <span className="menu-row__text">
      <span className="menu-row__label">{item.labelContent ?? item.label}</span>
      {item.reason && <span className="menu-row__description">{item.reason}</span>}
    </span>
    {item.checked !== undefined && (
      <Check aria-hidden className={`ml-auto size-4 shrink-0 ${item.checked ? '' : 'invisible'}`} />
    )}
  </MenuItem>
)

/**
 * The sheet's counterpart to `ActionPopover`. Its open state belongs to this component, so it is
 * lost if the mode changes and the popover takes its place.
 */
function ActionSheet({ label, sections, trigger }: Props) {
  const [isOpen, setOpen] = useState(false)
  function choose({ keepOpen, onSelect }: ActionMenuItem): void {
    // Closing comes before the action, so the sheet is already told to close when `onSelect` opens
    // something else. With `keepOpen`, several options can be toggled in a row.
    if (!keepOpen) setOpen(false)
    onSelect()
  }
  // Cloning replaces any `onPress` that the trigger already has, so a handler set by the caller
  // doesn't run in this form.
  return (
    <>
      {cloneElement(trigger, { onPress: () => setOpen(true) })}
      <MobileSheet
        isOpen={isOpen}
        isPicker={sections.some(({ items }) => items.some(({ checked }) => checked !== undefined))}
        label={label}
        onClose={() => setOpen(false)}
      >
        <div className="m-sheet-head">{label}</div>
        <div className="m-sheet-list">
          {sections.map((section, index) => (
            <div key={section.id} role="group" aria-label={section.title ?? label}>
              {index > 0 && <Separator />}
              {section.title && section.title !== label && (
                <div className="px-2 pt-2 text-xs font-medium text-muted">{section.title}</div>
              )}
              {section.items.map((item) => (
                <button
                  key={item.id}
                  type="button"
                  className="m-sheet-action"
                  data-variant={item.danger ? 'danger' : undefined}
                  aria-pressed={item.checked}
                  disabled={isBlocked(item)}
                  onClick={() => choose(item)}
                >
                  {item.icon && <span className="m-sheet-icon">{item.icon}</span>}
                  <span className="flex min-w-0 flex-1 flex-col">
                    <span className="truncate">{item.labelContent ?? item.label}</span>
                    {item.reason && <span className="text-xs text-muted">{item.reason}</span>}
                  </span>
                  {item.checked && <Check aria-hidden className="size-4 shrink-0 text-accent" />}
                </button>
              ))}
            </div>
          ))}
        </div>
      </MobileSheet>
    </>
  )
}

/**
 * A reason blocks the item even if `disabled` isn't set, so callers needn't pass both. An empty
 * reason doesn't block.
 */
const isBlocked = ({ disabled, reason }: ActionMenuItem) => Boolean(disabled || reason)
