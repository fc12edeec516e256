import { Search } from 'lucide-react'
import { type KeyboardEvent, useDeferredValue, useId, useMemo, useRef, useState } from 'react'
import { useMenuSearchFocus } from '../../frame/controls/useMenuSearchFocus.ts'
import { t } from '../../frame/text/t.ts'
import type { ModelSelection } from './describeModelSelection.ts'
import { isSelectableItem, type ModelMenuItem } from './modelMenuItem.ts'
import { ModelMenuListbox, type ModelMenuListboxHandle } from './ModelMenuListbox.tsx'
import type { ModelMenuProps } from './modelMenuProps.ts'
import { useModelMenuItems } from './useModelMenuItems.ts'

const ROW_HEIGHT = 28
const TOUCH_ROW_HEIGHT = 44

type Props = {
  menu: ModelMenuProps
  selection: ModelSelection
  label: string
  mobile: boolean
  expanded: boolean
  onChoose: (item: ModelMenuItem) => void
  onClose: () => void
}

/** The open menu: a search field that steers the list below it. */
export function ModelMenuPanel({ menu, selection, label, mobile, expanded, onChoose, onClose }: Props) {
  const id = useId()
  const field = useRef<HTMLInputElement>(null)
  const listbox = useRef<ModelMenuListboxHandle>(null)
  const [typed, setTyped] = useState('')
  const [activeId, setActiveId] = useState<string>()
  const search = useDeferredValue(typed)
  const { buildItems, ...edits } = useModelMenuItems(menu, selection.model, label)
  const items = useMemo(() => buildItems(search), [buildItems, search])
  const selectedKeys = useMemo(() => new Set(selection.keys), [selection.keys])
  useMenuSearchFocus(true, mobile, field)

  function handleKeyDown(event: KeyboardEvent): void {
    // The dialog needs Tab to keep the focus inside; to all shortcuts this is only typing.
    if (event.key !== 'Tab') event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') onClose()
    else if (event.key === 'ArrowDown' || event.key === 'ArrowUp')
      listbox.current?.moveActive(event.key === 'ArrowDown' ? 1 : -1)
    else if (event.key !== 'Enter') return
    else if (typed === search) listbox.current?.selectActive()
    else {
      // The list still shows what an earlier letter found.
      const first = buildItems(typed).find(isSelectableItem)
      if (first) onChoose(first)
    }
    event.preventDefault()
  }

  const hasItems = items.length > 0
  return (
    <>
      <div className="quorvane-model-menu-search mb-1 flex h-toolbar shrink-0 items-center gap-2 border-b border-separator px-3">
        <Search aria-hidden className="size-3.5 shrink-0 text-muted" />
        <input
          ref={field}
          role="combobox"
          aria-label={t('Search models')}
          aria-autocomplete="list"
          aria-expanded={hasItems}
          aria-controls={hasItems ? `${id}-listbox` : undefined}
          aria-activedescendant={hasItems && activeId ? `${id}-${activeId}` : undefined}
          placeholder={t('Search models')}
          autoComplete="off"
          autoCapitalize="off"
          spellCheck={false}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the first letter may come before the next frame
          autoFocus={!mobile}
          className={`quorvane-borderless-field h-full min-w-0 flex-1 bg-transparent text-foreground outline-none placeholder:text-muted ${mobile ? 'text-lg' : ''}`}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={handleKeyDown}
        />
      </div>
      {hasItems ? (
        <ModelMenuListbox
          ref={listbox}
          domIdPrefix={id}
          items={items}
          search={search}
          selectedKeys={selectedKeys}
          modelRowHeight={mobile ? TOUCH_ROW_HEIGHT : ROW_HEIGHT}
          mobile={mobile}
          mobileExpanded={expanded}
          ariaLabel={menu.optionScope && label}
          modelFastEnabled={edits.modelFastEnabled}
          onActiveChange={setActiveId}
          onSelect={onChoose}
          onToggleFavorite={edits.toggleFavorite}
          onReorderFavorites={edits.reorderFavorites}
          onRemoveRecent={(item) => {
            edits.removeRecent(item)
            if (!mobile) field.current?.focus()
          }}
        />
      ) : (
        <p role="status" className="px-3 py-6 text-center text-muted">
          {t('No model matches.')}
        </p>
      )}
    </>
  )
}
