/*
 * Shows a tab group's menu at the pointer, rendered into the document's body so that the scrolling
 * tab strip can't clip it. Each action is a call to the host; the only local state is the name
 * being typed. Choosing an action closes the menu at once, as do Escape, Enter in the name field
 * and a press outside.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { isComposing } from '../../frame/util/isComposing.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { BrowserTabGroup, BrowserTabGroupColor } from '../../contracts/records/hosts/browser.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { setCollapsed } from './BrowserTabGroupChip.tsx'
import { BROWSER_GROUP_COLOR_NAMES, BROWSER_GROUP_COLORS } from './groupColors.ts'

const WIDTH = 208
/**
 * Used only to place the menu, not to size it. If entries are added, this must grow with them, or
 * the menu can run past the bottom of the window.
 */
const HEIGHT = 260
const MARGIN = 8

/**
 * Keeps one edge of the menu inside the window. With a room of 1000 and a size of 208, a click at
 * 900 gives 784, and a click at 3 gives 8. If the room is too small, such as 200, the inner
 * maximum yields 8, so the menu's start stays visible.
 */
const fit = (at: number, size: number, room: number) =>
  Math.min(Math.max(at, MARGIN), Math.max(MARGIN, room - size - MARGIN))

const ROW =
  'flex h-7 w-full items-center rounded-md px-2 text-start outline-none hover:bg-default focus-visible:bg-default'

type Props = { group: BrowserTabGroup; x: number; y: number; onClose: () => void }

/** The menu of a tab group, in which the user can also change its name and color. */
export function BrowserTabGroupMenu({ group, x, y, onClose }: Props) {
  const { id: groupId } = group
  const menu = useRef<HTMLDivElement>(null)
  // Read from the group only on mount, so an update of the group while the menu is open doesn't
  // overwrite what the user types.
  const [title, setTitle] = useState(group.title)

  // Lets the listeners, which are added only once, call the latest onClose without being
  // registered again.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    const listening = new AbortController()
    // Capturing on the window lets these listeners run before handlers inside the page, which
    // could otherwise stop the event. Aborting the signal removes both.
    const options = { capture: true, signal: listening.signal }
    addEventListener('mousedown', ({ target }) => !menu.current?.contains(target as Node) && close(), options)
    addEventListener('keydown', ({ key }) => key === 'Escape' && close(), options)
    return () => listening.abort()
  }, [])

  const rename = () => {
    // A blank or unchanged name isn't sent, so leaving the field without an edit costs no call.
    const next = title.trim()
    if (next && next !== group.title) ignoreFailure(callHost('browserRenameGroup', { groupId, title: next }))
  }
  const run = (command: Promise<unknown>) => {
    // The menu doesn't wait for the host, and a failed command doesn't keep it open.
    ignoreFailure(command)
    onClose()
  }

  return createPortal(
    <div
      ref={menu}
      role="menu"
      tabIndex={-1}
      className="menu-popover fixed z-(--z-index-overlay) flex flex-col gap-1 p-1"
      style={{ width: WIDTH, left: fit(x, WIDTH, innerWidth), top: fit(y, HEIGHT, innerHeight) }}
      onContextMenu={(event) => event.preventDefault()}
    >
      <input
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the menu has just opened
        autoFocus
        aria-label={t('Group name')}
        placeholder={t('Group name')}
        value={title}
        className="h-7 rounded-md border border-border bg-transparent px-2 outline-focus focus-visible:outline-2"
        onFocus={(event) => event.currentTarget.select()}
        onChange={(event) => setTitle(event.currentTarget.value)}
        onBlur={rename}
        onKeyDown={(event) => {
          // While an input method is composing text, Enter confirms the composition and must not
          // submit the name.
          if (event.key !== 'Enter' || isComposing(event)) return
          rename()
          onClose()
        }}
      />
      <div role="group" aria-label={t('Group colour')} className="flex justify-between px-1 py-1">
        {Object.entries(BROWSER_GROUP_COLORS).map(([name, value]) => (
          <button
            key={name}
            type="button"
            role="menuitemradio"
            aria-checked={name === group.color}
            aria-label={t(BROWSER_GROUP_COLOR_NAMES[name as BrowserTabGroupColor])}
            className={`size-4 rounded-full outline-offset-2 outline-focus focus-visible:outline-2 ${
              name === group.color ? 'ring-2 ring-foreground ring-offset-2 ring-offset-overlay' : ''
            }`}
            style={{ backgroundColor: value }}
            onClick={() =>
              run(callHost('browserSetGroupColor', { groupId, color: name as BrowserTabGroupColor }))
            }
          />
        ))}
      </div>
      <button
        type="button"
        role="menuitem"
        className={ROW}
        onClick={() => run(callHost('browserNewTabInGroup', { groupId }))}
      >
        {t('New tab in group')}
      </button>
      <button
        type="button"
        role="menuitem"
        className={ROW}
        onClick={() => run(setCollapsed(group, !group.collapsed))}
      >
        {group.collapsed ? t('Expand group') : t('Collapse group')}
      </button>
      <button
        type="button"
        role="menuitem"
        className={ROW}
        onClick={() => run(callHost('browserUngroupGroup', { groupId }))}
      >
        {t('Ungroup')}
      </button>
      <div role="separator" className="mx-1 border-t border-separator" />
      <button
        type="button"
        role="menuitem"
        className={`${ROW} text-danger`}
        onClick={() => run(callHost('browserCloseGroup', { groupId }))}
      >
        {t('Close group')}
      </button>
    </div>,
    document.body,
  )
}
