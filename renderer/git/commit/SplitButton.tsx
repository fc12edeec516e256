/*
 * Draws a button for the main action and, if there are related choices, a second one that opens
 * them as a menu. Callers own the state: they pass in what is disabled and the text to show during
 * an action. When that text goes away, screen readers are told which action comes next.
 */
import { Dropdown } from '@heroui/react/dropdown'
import { ChevronDown, type LucideIcon } from 'lucide-react'
import { useEffect, useEffectEvent } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { DropdownRoot } from '../../frame/controls/menu/DropdownRoot.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { announce } from '../../frame/util/announce.ts'

export type Choice = {
  /**
   * Serves as the React key and as the menu's key for disabling items, so it must be unique within
   * a menu.
   */
  id: string
  label: string
  icon: LucideIcon
  isDisabled?: boolean
  /**
   * The result is ignored, even a promise. Progress shows only if the caller sets busyText.
   */
  run: () => unknown
}

type Props = {
  main: Omit<Choice, 'id'>
  others?: readonly Choice[]
  menuLabel?: string
  variant?: 'primary' | 'secondary'
  isDisabled: boolean
  /** Disables only the main action. The menu still opens. */
  isMainDisabled?: boolean
  disabledReason?: string | false | undefined
  /** Shown in place of the label while an action runs. */
  busyText?: string | false | undefined
}

/** The main action, with related ones in a menu. */
export function SplitButton({
  main,
  others = [],
  menuLabel,
  variant = 'primary',
  isDisabled,
  isMainDisabled = false,
  disabledReason,
  busyText,
}: Props) {
  const hasMenu = others.length > 0
  const isBusy = Boolean(busyText)
  // An effect event sees the latest props, so it names the main action as it is after the work,
  // for example Push where Commit was before.
  const tellEnd = useEffectEvent(() => announce(t('Done. Next: {action}', { action: main.label })))
  // The cleanup runs when isBusy turns false, which makes the announcement come at the end. A
  // change from one busy text to another leaves isBusy true and announces nothing. Unmounting
  // while busy runs it too.
  useEffect(() => (isBusy ? () => tellEnd() : undefined), [isBusy])
  // An open menu can outlast the moment its trigger is disabled, so isDisabled also disables each
  // item in it. The status role is only set while busy, so that progress is announced but the
  // normal label isn't.
  return (
    // Ignore a quick second press: Push takes the place of Commit a moment later.
    <div title={disabledReason || undefined} className="takes-no-hasty-press flex gap-px">
      <Button
        variant={variant}
        isDisabled={isDisabled || isMainDisabled}
        className={`min-w-0 flex-1 ${hasMenu ? 'rounded-e-none' : ''}`}
        onPress={main.run}
      >
        {busyText ? <PixelLoader size="sm" /> : <main.icon />}
        <span role={busyText ? 'status' : undefined} className="truncate">
          {busyText || main.label}
        </span>
      </Button>
      {hasMenu && (
        <DropdownRoot>
          <Button
            isIconOnly
            variant={variant}
            isDisabled={isDisabled}
            aria-label={menuLabel}
            className="rounded-s-none"
          >
            <ChevronDown />
          </Button>
          <Dropdown.Popover placement="top end">
            <Dropdown.Menu
              disabledKeys={others.flatMap((other) => (isDisabled || other.isDisabled ? other.id : []))}
            >
              {others.map(({ id, label, icon: Icon, run }) => (
                <Dropdown.Item key={id} id={id} textValue={label} onAction={run}>
                  <Icon className="size-4 text-muted" />
                  {label}
                </Dropdown.Item>
              ))}
            </Dropdown.Menu>
          </Dropdown.Popover>
        </DropdownRoot>
      )}
    </div>
  )
}
