/*
 * Lets the user choose which providers are visible, while the stored value is the list of hidden
 * ones. Only the open state and the search text live here. Each change goes to onChange as a
 * complete new list, and the checks change once the parent passes it back as hiddenIds.
 * CountedPicker supplies the button and the bulk actions, and moveFocus connects the search field
 * with the options.
 */
import { type KeyboardEvent, useDeferredValue, useRef, useState } from 'react'
import { AgentProviderIcon } from '../../agents/icon/AgentProviderIcon.tsx'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { useMenuSearchFocus } from '../../frame/controls/useMenuSearchFocus.ts'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { CountedPicker, PICKER_OPTION_CLASS } from './CountedPicker.tsx'
import { TriStateCheck } from './TriStateCheck.tsx'

type Props = {
  providers: readonly { id: string; label: string }[]
  /** May contain providers that aren't shown here. These stay hidden when the user changes the selection. */
  hiddenIds: readonly string[]
  showInSidebar: boolean
  onChange: (hiddenIds: string[]) => void
}

/**
 * Eight providers still have no search field, nine do.
 */
const LONGEST_LIST_WITHOUT_SEARCH = 8

export function ProviderMultiSelect({ providers, hiddenIds, showInSidebar, onChange }: Props) {
  const [isOpen, setIsOpen] = useState(false)
  const [text, setText] = useState('')
  // Deferring lets the field keep up with typing while the list follows. An empty query matches
  // every provider, because each string includes the empty one.
  const query = useDeferredValue(text).trim().toLowerCase()
  const field = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const isSearchable = providers.length > LONGEST_LIST_WITHOUT_SEARCH
  useMenuSearchFocus(isOpen && isSearchable, useResponsiveMenuMode().mobile, field)

  const hidden = new Set(hiddenIds)
  const ids = providers.map(({ id }) => id)
  // Hidden ids without a provider in this list. With providers a and b, and a and x hidden, this
  // is x: showing all then sends x, and hiding all sends x, a and b.
  const unlisted = [...hidden].filter((id) => !ids.includes(id))
  const found = providers.filter(({ id, label }) =>
    [id, label].some((name) => name.toLowerCase().includes(query)),
  )
  // Reads the buttons from the page at each key press, so their order is that of the filtered
  // list. Without matches the list isn't rendered, and the result is empty.
  const options = () => [...(list.current?.querySelectorAll('button') ?? [])]

  // The index is the position of the focused option. The search field passes -1, so the arrow down
  // leads to the first option.
  function moveFocus(event: KeyboardEvent, index: number) {
    const all = options()
    // Before the first option there is no button, so the arrow up goes to the search field, if
    // there is one. After the last option there is no target, and the focus stays.
    const targets: Record<string, HTMLElement | null | undefined> = {
      ArrowDown: all[index + 1],
      ArrowUp: all[index - 1] ?? field.current,
      Home: all[0],
      End: all.at(-1),
    }
    // Checks for the key, not for a target, so an arrow at either end still doesn't scroll the
    // list. Other keys keep their usual effect.
    if (!Object.hasOwn(targets, event.key)) return
    event.preventDefault()
    targets[event.key]?.focus()
  }
  function handleOpenChange(opens: boolean) {
    setIsOpen(opens)
    // Clearing the text on closing makes the next opening start with the full list.
    if (!opens) setText('')
  }
  return (
    <CountedPicker
      label={t('Providers')}
      isOpen={isOpen}
      onOpenChange={handleOpenChange}
      visibleCount={ids.filter((id) => !hidden.has(id)).length}
      totalCount={ids.length}
      onShowAll={() => onChange(unlisted)}
      onHideAll={() => onChange([...new Set([...unlisted, ...ids])])}
      note={!showInSidebar && t("Usage isn't shown in the sidebar at the moment.")}
      search={
        isSearchable && (
          <SearchField
            ref={field}
            label={t('Search providers')}
            className="m-1 shrink-0"
            value={text}
            onChange={setText}
            onKeyDown={(event) => event.key === 'ArrowDown' && moveFocus(event, -1)}
          />
        )
      }
    >
      {found.length === 0 ? (
        <p className="p-4 text-center text-muted">{t('No matching providers.')}</p>
      ) : (
        <div
          ref={list}
          role="listbox"
          aria-label={t('Providers')}
          aria-multiselectable
          className="min-h-0 overflow-y-auto p-1"
        >
          {found.map(({ id, label }, index) => (
            <button
              key={id}
              type="button"
              role="option"
              aria-selected={!hidden.has(id)}
              className={PICKER_OPTION_CLASS}
              onClick={() =>
                onChange(hidden.has(id) ? [...hidden].filter((other) => other !== id) : [...hidden, id])
              }
              onKeyDown={(event) => moveFocus(event, index)}
            >
              <TriStateCheck state={hidden.has(id) ? 'none' : 'all'} />
              <AgentProviderIcon kind={id} fallbackLabel={label} />
              <span className={`truncate ${hidden.has(id) ? 'text-muted' : ''}`}>{label}</span>
            </button>
          ))}
        </div>
      )}
    </CountedPicker>
  )
}
