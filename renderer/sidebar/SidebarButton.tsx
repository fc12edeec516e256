import { type MouseEvent, type ReactNode, type Ref, useEffect, useRef, useState } from 'react'
import { handleActivationKey } from '../frame/controls/handleActivationKey.ts'

export type SidebarButtonProps = {
  /** The element that must have the focus when the user drags the row by keyboard. */
  handleRef?: Ref<HTMLDivElement>
  icon?: ReactNode
  label: ReactNode
  accessibleName?: string
  /** Shown on hover. Without `tooltipAlways`, only if the label is cut off. */
  tooltip?: string | undefined
  tooltipAlways?: boolean
  /** Buttons beside the label. Pressing them doesn't press the row. */
  suffix?: ReactNode
  secondLine?: ReactNode
  /** An input that replaces the label. */
  editor?: ReactNode
  isActive?: boolean
  isExpanded?: boolean
  isDimmed?: boolean
  liveText?: boolean
  className?: string
  onPress?: (() => void) | undefined
  onPreload?: (() => void) | undefined
  onDoubleClick?: () => void
}

/**
 * A row of the sidebar. The whole row can be pressed, but only its label is a button, because buttons can't
 * contain others.
 */
export function SidebarButton({
  handleRef,
  icon,
  label,
  suffix,
  secondLine,
  editor,
  ...props
}: SidebarButtonProps) {
  const text = useRef<HTMLSpanElement>(null)
  const [isCutOff, setCutOff] = useState(false)
  const isEditing = Boolean(editor)
  useEffect(() => {
    if (!isEditing) return undefined
    const label = text
    // The focus is lost when the input is removed, so return it to the label.
    return () => {
      if (document.activeElement === document.body) label.current?.parentElement?.focus()
    }
  }, [isEditing])
  /** Ignores events of menus and dialogs, which bubble through React to here from elsewhere in the page. */
  const onRow = (action?: () => void) => (event: MouseEvent) => {
    const target = event.target as Element
    if (
      !editor &&
      event.currentTarget.contains(target) &&
      !target.closest('[data-row-controls] :is(button, [role=button])')
    )
      action?.()
  }
  return (
    <div
      role="presentation"
      className={`sidebar-row ${props.className ?? ''}`}
      data-active={props.isActive || undefined}
      data-live={props.liveText || undefined}
      data-dimmed={props.isDimmed || undefined}
      onClick={onRow(props.onPress)}
      onDoubleClick={onRow(props.onDoubleClick)}
      onPointerEnter={() => {
        props.onPreload?.()
        const cut = [text.current, text.current?.querySelector('.truncate')]
        setCutOff(cut.some((part) => part && part.scrollWidth > part.clientWidth))
      }}
    >
      <span className="sidebar-row__icon">{icon}</span>
      {editor || (
        <div
          ref={handleRef}
          role="button"
          tabIndex={0}
          title={isCutOff || props.tooltipAlways ? props.tooltip : undefined}
          aria-label={props.accessibleName}
          aria-current={props.isActive ? 'page' : undefined}
          aria-expanded={props.isExpanded}
          data-own-press={props.onPress && ''}
          className="sidebar-row__label"
          onFocus={props.onPreload}
          onKeyDown={(event) => props.onPress && handleActivationKey(event, props.onPress)}
        >
          <span ref={text} className="truncate">
            {label}
          </span>
        </div>
      )}
      <span data-row-controls="" className="sidebar-row__controls">
        {suffix}
      </span>
      {secondLine && (
        <span data-row-controls="" className="sidebar-row__second">
          {secondLine}
        </span>
      )}
    </div>
  )
}
