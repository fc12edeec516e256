/*
 * Runs the loaded search palette: the input holds the focus while keys move an active row through
 * the results. The text comes from the parent, whereas the scope and the active row are stored
 * here. Text and scope go into the search, whose sections are flattened into `rows` in the order
 * shown, and both the keys and the pointer choose from that list. Changing the text or the scope
 * clears the chosen row, so `firstRow` decides again.
 */
import { type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { isComposing } from '../../frame/util/isComposing.ts'
import { clamp } from '../../frame/util/clamp.ts'
import { activatePaletteResult } from './activatePaletteResult.ts'
import { PaletteField, type PaletteText } from './PaletteField.tsx'
import { PaletteFooter } from './PaletteFooter.tsx'
import { PaletteResultList, RESULTS_ID } from './PaletteResultList.tsx'
import { resultRowId } from './PaletteRow.tsx'
import { PALETTE_SCOPES, type PaletteResult, type PaletteScope } from './paletteResults.ts'
import { PaletteScopeBar } from './PaletteScopeBar.tsx'
import { usePaletteSearch } from './usePaletteSearch.ts'
import { useSteadySections } from './useSteadySections.ts'

const ROW_STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: 8, PageUp: -8 }

export function CommandPaletteBody({ text, onTextChange }: PaletteText) {
  const input = useRef<HTMLInputElement>(null)
  const [scope, setScope] = useState<PaletteScope>('all')
  // The key of the active row, and not its index, because late results move the rows.
  const [activeKey, setActiveKey] = useState<string>()
  const found = usePaletteSearch(text, scope)
  const { sections, firstRow } = useSteadySections(found.sections, `${scope} ${text} ${found.awaitsFile}`)
  const search = { ...found, sections }
  const rows = sections.flatMap(({ results }) => results)
  // Until the user picks a row, `firstRow` is active. A key that is no longer among the results
  // gives -1, which becomes 0, the top row. Without any rows, `active` is undefined and Enter
  // opens nothing.
  const activeIndex = Math.max(
    0,
    rows.findIndex(({ key }) => key === (activeKey ?? firstRow)),
  )
  const active = rows[activeIndex]
  /** The text for which the user pressed Enter before the files were loaded. */
  const entered = useRef<string>(undefined)
  const openEntered = useEffectEvent(() => {
    // Open the file for which the user has already pressed Enter. If there is no such file, the user chooses
    // from the other results.
    if (entered.current === text && active?.kind === 'file')
      activatePaletteResult(active, text, search.fileScope)
    entered.current = undefined
  })
  // Depends only on the wait for files, so other late results don't trigger it. As an effect
  // event, `openEntered` still sees the current text and active row.
  useEffect(() => {
    if (!found.awaitsFile) openEntered()
  }, [found.awaitsFile])

  useLayoutEffect(() => {
    // Put the caret behind the text that the user has typed while the palette was loading.
    const end = input.current?.value.length ?? 0
    input.current?.focus()
    input.current?.setSelectionRange(end, end)
  }, [])

  function selectScope(next: PaletteScope) {
    setScope(next)
    setActiveKey(undefined)
    requestAnimationFrame(() => input.current?.focus())
  }

  // A 'more' row has nothing to open. It narrows the search to its category.
  function activate(result: PaletteResult) {
    if (result.kind === 'more') selectScope(result.category)
    else activatePaletteResult(result, text, search.fileScope)
  }

  function handlePaletteInputKey(event: KeyboardEvent) {
    // While text is being composed, Enter and the arrow keys belong to the input method.
    if (isComposing(event) || event.key === 'Process') return
    // Undefined for keys that don't move the active row. Steps stop at the ends: PageUp on row 3
    // gives -5, which is clamped to 0.
    const step = ROW_STEPS[event.key]
    if (event.key === 'Tab' && event.ctrlKey) {
      // Wraps around at both ends. Going back from the first scope gives -1, and `at(-1)` is the
      // last one. Going on from the last gives the length, whose remainder is 0.
      const next = PALETTE_SCOPES.indexOf(scope) + (event.shiftKey ? -1 : 1)
      selectScope(PALETTE_SCOPES.at(next % PALETTE_SCOPES.length) ?? 'all')
    } else if (step) setActiveKey(rows[clamp(activeIndex + step, { min: 0, max: rows.length - 1 })]?.key)
    else if (event.key !== 'Enter') return
    else if (found.awaitsFile && activeKey === undefined) entered.current = text
    else if (active) activate(active)
    // Other keys have already returned, so ordinary typing keeps its default action.
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <>
      <div role="search" className="shrink-0 border-b border-border">
        <PaletteField
          ref={input}
          text={text}
          onTextChange={(next) => {
            onTextChange(next)
            setActiveKey(undefined)
          }}
          role="combobox"
          aria-autocomplete="list"
          aria-controls={RESULTS_ID}
          aria-expanded
          aria-activedescendant={active && resultRowId(activeIndex)}
          onKeyDown={handlePaletteInputKey}
        />
        <PaletteScopeBar search={search} onSelect={selectScope} />
      </div>
      <PaletteResultList
        search={search}
        activeKey={active?.key}
        onHover={setActiveKey}
        onActivate={activate}
      />
      <PaletteFooter search={search} />
    </>
  )
}
