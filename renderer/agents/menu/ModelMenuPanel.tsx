/*
 * Connects a search field to the list of models while the focus stays in the field. The typed text
 * reaches the results as a deferred value, which builds the items for the listbox; the active
 * row's id travels back up for the field's ARIA attributes. Arrow keys and Enter go down through
 * two ref handles, from the field to the results and on to the listbox. Enter also passes the
 * typed text, because the list may still be showing results for an earlier one.
 */
import { Search } from 'lucide-react'
import {
  type KeyboardEvent,
  type Ref,
  type RefObject,
  useDeferredValue,
  useId,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from 'react'
import { isComposing } from '../../frame/util/isComposing.ts'
import { useMenuSearchFocus } from '../../frame/controls/useMenuSearchFocus.ts'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import type { ModelSelection } from './describeModelSelection.ts'
import { isSelectableItem, type ModelMenuItem } from './modelMenuItem.ts'
import { ModelMenuListbox, type ModelMenuListboxHandle } from './ModelMenuListbox.tsx'
import type { ModelMenuProps } from './modelMenuProps.ts'
import { useModelMenuItems } from './useModelMenuItems.ts'

/**
 * Pixel heights that the listbox uses for its layout, page size and row styles.
 */
const ROW_HEIGHT = 28
const TOUCH_ROW_HEIGHT = 44

type Props = {
  menu: ModelMenuProps
  selection: ModelSelection
  label: string
  mobile: boolean
  /**
   * Lets the list grow up to the height of the window instead of the listbox's fixed maximum.
   */
  expanded: boolean
  onChoose: (item: ModelMenuItem) => void
}

/** The open menu, with a search field that also handles the keys for the list. */
export function ModelMenuPanel({ onClose, ...props }: Props & { onClose: () => void }) {
  const { mobile } = props
  // Prefix of the DOM ids. The listbox builds `-listbox` and row ids from the same prefix, and the
  // field's ARIA attributes only work if both sides agree.
  const id = useId()
  const field = useRef<HTMLInputElement>(null)
  const results = useRef<ResultsHandle>(null)
  const [typed, setTyped] = useState('')
  // Undefined while nothing matches, because the listbox reports that when it unmounts. The field
  // then counts as collapsed and refers to no list.
  const [activeId, setActiveId] = useState<string>()
  // May lag behind `typed` while React renders the list at a lower priority, so the two can differ
  // when a key arrives.
  const search = useDeferredValue(typed)
  useMenuSearchFocus(true, mobile, field)

  function handleKeyDown(event: KeyboardEvent): void {
    // The dialog needs Tab to trap the focus. No other key should trigger a shortcut while the user types.
    if (event.key !== 'Tab') event.stopPropagation()
    // While an input method composes text, Enter and the arrow keys belong to it. The event has
    // already been stopped above, so shortcuts don't see it either.
    if (isComposing(event)) return
    if (event.key === 'Escape') onClose()
    else if (event.key === 'ArrowDown') results.current?.moveActive(1)
    else if (event.key === 'ArrowUp') results.current?.moveActive(-1)
    else if (event.key === 'Enter') results.current?.chooseFor(typed)
    else return
    // Stops the up and down arrows from moving the caret. Home and End aren't handled here, so
    // they still work within the text.
    event.preventDefault()
  }

  return (
    <>
      <div className="quorvane-model-menu-search flex h-toolbar shrink-0 items-center gap-2 border-b border-separator px-3 in-[.m-sheet]:px-4">
        <Search aria-hidden className="size-3.5 shrink-0 text-muted" />
        <input
          ref={field}
          role="combobox"
          aria-label={t('Search models')}
          aria-autocomplete="list"
          aria-expanded={activeId !== undefined}
          aria-controls={activeId && `${id}-listbox`}
          aria-activedescendant={activeId && `${id}-${activeId}`}
          placeholder={t('Search models')}
          autoComplete="off"
          autoCapitalize="off"
          spellCheck={false}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the user may start to type before the next frame
          autoFocus={!mobile}
          className={`quorvane-borderless-field h-full min-w-0 flex-1 bg-transparent text-foreground outline-none placeholder:text-muted ${mobile ? 'text-lg' : ''}`}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={handleKeyDown}
        />
      </div>
      <Results {...props} ref={results} id={id} search={search} field={field} onActiveChange={setActiveId} />
    </>
  )
}

/**
 * `chooseFor` takes the text in the field at the moment of the key press, which can be newer than
 * the rendered search.
 */
type ResultsHandle = { moveActive: (step: number) => void; chooseFor: (typed: string) => void }

type ResultsProps = Props & {
  ref: Ref<ResultsHandle>
  id: string
  search: string
  /**
   * Only used to return the focus after a recent model is removed.
   */
  field: RefObject<HTMLInputElement | null>
  onActiveChange: (id: string | undefined) => void
}

/** The list of models. A separate component from the search field, so that it doesn't delay typing. */
const Results = memo(function Results({ ref, field, ...props }: ResultsProps) {
  const { menu, selection, label, search, mobile, onChoose } = props
  const listbox = useRef<ModelMenuListboxHandle>(null)
  const { buildItems, ...edits } = useModelMenuItems(menu, selection.model, label)
  // `buildItems` is kept apart from the edit functions because `chooseFor` also calls it, with a
  // text that isn't rendered yet.
  const items = useMemo(() => buildItems(search), [buildItems, search])

  // Renewed on each render of the results, so `search` and `buildItems` match the list on screen.
  // Without a listbox, `moveActive` does nothing.
  useImperativeHandle(ref, () => ({
    moveActive: (step) => listbox.current?.moveActive(step),
    chooseFor(typed) {
      // The list is up to date, so the active row counts, including one the user moved to. If the
      // field says "son" but the list still shows "so", the first selectable row for "son" is
      // chosen instead.
      if (typed === search) return listbox.current?.selectActive()
      // The list still shows the results for an earlier text, so search again for what the user has typed.
      const first = buildItems(typed).find(isSelectableItem)
      // If nothing matches the typed text, Enter does nothing and the menu stays open.
      if (first) onChoose(first)
    },
  }))

  // This unmounts the listbox, which clears the active id. The next text with results mounts a new
  // one, without the old cursor or scroll position.
  if (items.length === 0) {
    return (
      <p role="status" className="px-3 py-6 text-center text-muted">
        {t('No matching models.')}
      </p>
    )
  }
  return (
    <ModelMenuListbox
      ref={listbox}
      domIdPrefix={props.id}
      items={items}
      search={search}
      selectedKeys={new Set(selection.keys)}
      modelRowHeight={mobile ? TOUCH_ROW_HEIGHT : ROW_HEIGHT}
      mobile={mobile}
      mobileExpanded={props.expanded}
      ariaLabel={menu.optionScope && label}
      modelFastEnabled={edits.modelFastEnabled}
      onActiveChange={props.onActiveChange}
      onSelect={onChoose}
      onToggleFavorite={edits.toggleFavorite}
      onReorderFavorites={edits.reorderFavorites}
      onRemoveRecent={(item) => {
        edits.removeRecent(item)
        // The removed row takes its focused button with it, so return the focus to the field to
        // keep the keys working. Not on mobile, where focusing the field could open the on-screen
        // keyboard.
        if (!mobile) field.current?.focus()
      }}
    />
  )
})
