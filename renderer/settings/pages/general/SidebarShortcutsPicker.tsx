/*
 * Lets the user choose which shortcuts the sidebar shows, and in what order. The picker reads the
 * shortcuts through a hook and writes changes to the shared settings, which then flow back as a
 * new list. Dragging and the keyboard both end in move, which works with positions in the
 * displayed list. Each option handles its own keys and clicks and reports them through onToggle
 * and onMove.
 */
import { isSortable, useSortable } from '@dnd-kit/react/sortable'
import { Check, GripVertical } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import {
  readSharedSettings,
  useSharedSettingsStore,
} from '../../../contracts/settings/sharedSettingsStore.ts'
import { handleActivationKey } from '../../../frame/controls/handleActivationKey.ts'
import { t } from '../../../frame/text/t.ts'
import { DragProvider } from '../../../shell/drag/DragProvider.tsx'
import { type SidebarShortcut, useSidebarShortcuts } from '../../../sidebar/footer/useSidebarShortcuts.tsx'
import { CountedPicker, PICKER_OPTION_CLASS } from '../../widgets/CountedPicker.tsx'
import { moveSidebarShortcut } from './moveSidebarShortcut.ts'

export function SidebarShortcutsPicker() {
  const shortcuts = useSidebarShortcuts()
  const [isOpen, setIsOpen] = useState(false)
  // Only the setters are taken here, so getState is enough; the displayed data comes from the hook
  // above.
  const { setSidebarShortcutVisible, setSidebarShortcutOrder, setSidebarHiddenShortcuts } =
    useSharedSettingsStore.getState()
  const ids = shortcuts.map(({ id }) => id)

  // Positions outside the list need no check here. Alt+Up on the first option asks for a move from
  // 0 to -1, and moveSidebarShortcut then returns the stored values unchanged.
  function move(from: number, to: number) {
    const moved = moveSidebarShortcut(readSharedSettings(), ids, from, to)
    // Hidden shortcuts are written before the order. A shortcut with a stored position shows in
    // the sidebar unless it is hidden, so the reverse order could show newly stored ones for a
    // moment.
    setSidebarHiddenShortcuts(moved.sidebarHiddenShortcuts)
    setSidebarShortcutOrder(moved.sidebarShortcutOrder)
  }
  function showAll(isVisible: boolean) {
    for (const id of ids) setSidebarShortcutVisible(id, isVisible)
  }
  // A canceled drag changes nothing. Otherwise the drag library gives the position at the start
  // and the position at the drop, which are the two arguments of move.
  return (
    <CountedPicker
      label={t('Sidebar shortcuts')}
      isOpen={isOpen}
      onOpenChange={setIsOpen}
      visibleCount={shortcuts.filter(({ isVisible }) => isVisible).length}
      totalCount={shortcuts.length}
      onShowAll={() => showAll(true)}
      onHideAll={() => showAll(false)}
      note={t('Drag to reorder, or press Alt with Up or Down.')}
    >
      <DragProvider
        onDragEnd={({ canceled, operation: { source } }) =>
          !canceled && isSortable(source) && move(source.initialIndex, source.index)
        }
      >
        <div
          role="listbox"
          aria-label={t('Sidebar shortcuts')}
          aria-multiselectable
          className="min-h-0 overflow-y-auto p-1"
        >
          {shortcuts.map((shortcut, index) => (
            <SidebarShortcutOption
              key={shortcut.id}
              shortcut={shortcut}
              index={index}
              onToggle={() => setSidebarShortcutVisible(shortcut.id, !shortcut.isVisible)}
              onMove={(step) => move(index, index + step)}
            />
          ))}
        </div>
      </DragProvider>
    </CountedPicker>
  )
}

type OptionProps = {
  shortcut: SidebarShortcut
  index: number
  onToggle: () => void
  /**
   * The step is relative: -1 moves the option up by one place, and 1 moves it down.
   */
  onMove: (step: -1 | 1) => void
}

function SidebarShortcutOption({
  shortcut: { id, icon, label, isVisible },
  index,
  onToggle,
  onMove,
}: OptionProps) {
  // The shared type and accept values let a shortcut be sorted only among other shortcuts. The
  // prefix keeps its ID apart from those of other draggable items.
  const { ref, handleRef } = useSortable({
    id: `sidebar-shortcut:${id}`,
    index,
    type: 'sidebar-shortcut',
    accept: 'sidebar-shortcut',
    group: 'sidebar-shortcuts',
    data: { shortcutId: id },
  })

  function handleKeyDown(event: KeyboardEvent<HTMLElement>) {
    // Keys other than the two arrows go to the shared handler, which gets the toggle as its
    // action.
    if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return handleActivationKey(event, onToggle)
    // Stops the arrow key from also scrolling the list.
    event.preventDefault()
    const isUp = event.key === 'ArrowUp'
    // With Alt, the option itself moves: on the option at index 2, Alt+Up calls move(2, 1).
    // Without Alt, only the focus moves.
    if (event.altKey) return onMove(isUp ? -1 : 1)
    // At either end of the list the sibling is null, so the focus stays where it is.
    const neighbor = event.currentTarget[isUp ? 'previousElementSibling' : 'nextElementSibling']
    if (neighbor instanceof HTMLElement) neighbor.focus()
  }
  // A click anywhere on the row toggles the shortcut. The handle stops its own clicks, so that
  // using it doesn't also change the visibility.
  return (
    <div
      ref={ref}
      role="option"
      aria-selected={isVisible}
      tabIndex={0}
      data-shortcut-id={id}
      className={PICKER_OPTION_CLASS}
      onClick={onToggle}
      onKeyDown={handleKeyDown}
    >
      <Check aria-hidden className={`size-3.5 shrink-0 text-accent ${isVisible ? '' : 'invisible'}`} />
      <span className="text-muted *:size-4">{icon}</span>
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {/* This drag handle isn't a button, because a list option can't contain one. Keyboard users move
          the option itself. */}
      <span
        ref={handleRef}
        aria-hidden
        role="presentation"
        tabIndex={-1}
        title={t('Move {name}', { name: label })}
        className="cursor-grab touch-none p-1 text-muted outline-none"
        onClick={(event) => event.stopPropagation()}
      >
        <GripVertical className="size-3.5" />
      </span>
    </div>
  )
}
