import { Search, X } from 'lucide-react'
import { type KeyboardEvent, useRef, useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { clamp } from '../../frame/util/clamp.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { activatePaletteResult } from './activatePaletteResult.ts'
import { PaletteFooter } from './PaletteFooter.tsx'
import { PaletteResultList, RESULTS_ID } from './PaletteResultList.tsx'
import { resultRowId } from './PaletteRow.tsx'
import { PALETTE_SCOPES, type PaletteResult, type PaletteScope } from './paletteResults.ts'
import { PaletteScopeBar } from './PaletteScopeBar.tsx'
import { usePaletteSearch } from './usePaletteSearch.ts'
import { usePaletteStore } from './usePaletteStore.ts'

const ROW_STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: 8, PageUp: -8 }

export function CommandPaletteBody() {
  const isCompact = useCompactLayout()
  const close = usePaletteStore((state) => state.close)
  const input = useRef<HTMLInputElement>(null)
  const [text, setText] = useState('')
  const [scope, setScope] = useState<PaletteScope>('all')
  // By key: a late answer of a host moves rows, and the chosen one must stay chosen.
  const [activeKey, setActiveKey] = useState<string>()
  const search = usePaletteSearch(text, scope)
  const rows = search.sections.flatMap(({ results }) => results)
  const activeIndex = Math.max(
    0,
    rows.findIndex(({ key }) => key === activeKey),
  )
  const active = rows[activeIndex]

  function selectScope(next: PaletteScope) {
    setScope(next)
    setActiveKey(undefined)
    requestAnimationFrame(() => input.current?.focus())
  }

  function activate(result: PaletteResult) {
    if (result.kind === 'more') selectScope(result.category)
    else activatePaletteResult(result, text, search.fileScope)
  }

  function handlePaletteInputKey(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing || event.key === 'Process') return
    const step = ROW_STEPS[event.key]
    if (event.key === 'Tab' && event.ctrlKey) {
      const next = PALETTE_SCOPES.indexOf(scope) + (event.shiftKey ? -1 : 1)
      selectScope(PALETTE_SCOPES.at(next % PALETTE_SCOPES.length) ?? 'all')
    } else if (step) setActiveKey(rows[clamp(activeIndex + step, { min: 0, max: rows.length - 1 })]?.key)
    else if (event.key !== 'Enter') return
    else if (active) activate(active)
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <>
      <div role="search" className="shrink-0 border-b border-border">
        <div className="flex h-12 items-center gap-2.5 pr-2 pl-4">
          <Search aria-hidden className="size-4 shrink-0 text-muted" />
          <input
            ref={input}
            role="combobox"
            aria-label={t('Search')}
            aria-autocomplete="list"
            aria-controls={RESULTS_ID}
            aria-expanded
            aria-activedescendant={active && resultRowId(activeIndex)}
            placeholder={t(isCompact ? 'Search…' : 'Search threads, messages, files and commands')}
            spellCheck={false}
            autoComplete="off"
            autoCapitalize="off"
            value={text}
            onChange={({ target }) => {
              setText(target.value)
              setActiveKey(undefined)
            }}
            onKeyDown={handlePaletteInputKey}
            className={`h-full min-w-0 flex-1 bg-transparent outline-none placeholder:text-muted ${isCompact ? 'text-[16px]' : 'text-base'}`}
          />
          {isCompact ? (
            <IconButton label={t('Close search')} tooltip={false} onPress={close}>
              <X />
            </IconButton>
          ) : (
            <Button
              size="sm"
              variant="ghost"
              aria-label={`Esc: ${t('Close search')}`}
              className="text-xs text-muted"
              onPress={close}
            >
              Esc
            </Button>
          )}
        </div>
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
