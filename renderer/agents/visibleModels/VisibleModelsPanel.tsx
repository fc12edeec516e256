/*
 * Shows the open picker's content: a search field, totals with buttons that show or hide
 * everything, and the agents next to their models. The typed text is matched against the rows of
 * each agent, and the result either narrows the pane of one agent or, with several agents, fills a
 * combined list of results. The hidden lists themselves aren't stored here: `visibility` computes
 * each change, and `onChange` passes it up.
 */
import { type KeyboardEvent, useDeferredValue, useRef, useState } from 'react'
import { isComposing } from '../../frame/util/isComposing.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { useMenuSearchFocus } from '../../frame/controls/useMenuSearchFocus.ts'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { matchingRows, type ModelVisibility } from './modelVisibility.ts'
import type { VisibleModelRow, VisibleModelsGroup } from './visibleModelsGroup.ts'
import { VisibleModelsList } from './VisibleModelsList.tsx'
import { VisibleModelsPane } from './VisibleModelsPane.tsx'
import { VisibleModelsProviders } from './VisibleModelsProviders.tsx'

type Props = {
  groups: readonly VisibleModelsGroup[]
  label: string
  visibility: ModelVisibility
  selectedKind: string | undefined
  onSelectKind: (kind: string) => void
  onChange: (hiddenIdsByKey: Record<string, string[]>) => void
  onClose: () => void
}

/** The content of the open picker. The search and the other filters are reset when it closes. */
export function VisibleModelsPanel({
  groups,
  label,
  visibility,
  selectedKind,
  onSelectKind,
  onChange,
  onClose,
}: Props) {
  const { mobile } = useResponsiveMenuMode()
  const root = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLInputElement>(null)
  const [text, setText] = useState('')
  const [filterKind, setFilterKind] = useState<string>()
  // Kept here rather than in the pane, because the pane is keyed by agent and loses its own state
  // when another agent is shown.
  const [surfaceByKind, setSurfaceByKind] = useState<Record<string, string | undefined>>({})
  useMenuSearchFocus(true, mobile, field)

  // Deferred, so that typing stays responsive while long lists render again. Lowercase, because
  // the `searchText` of the rows is too.
  const query = useDeferredValue(text).trim().toLowerCase()
  // Ignores the query, so the totals, "Show all" and "Hide all" cover the models of all agents
  // even during a search. A model that an agent offers in several modes is one row here and counts
  // once.
  const allRows = groups.flatMap(({ unifiedModels }) => unifiedModels)
  const matches = groups
    .map((group) => ({ group, rows: matchingRows(group, group.unifiedModels, query) }))
    .filter(({ rows }) => rows.length > 0)
  // With a single agent there is nothing to choose between, so the query then only narrows that
  // agent's pane.
  const searchesAll = query !== '' && groups.length > 1
  // During a search this stays undefined until an agent is picked, which brings up the combined
  // list below. Without a search it falls back to the first agent if the selected one is no longer
  // in `groups`.
  const shown = searchesAll
    ? groups.find(({ kind }) => kind === filterKind)
    : (groups.find(({ kind }) => kind === selectedKind) ?? groups[0])
  const chooseSurface = (kind: string, id: string | undefined) =>
    setSurfaceByKind({ ...surfaceByKind, [kind]: id })
  const list = {
    label,
    visibility,
    onToggle: (rows: readonly VisibleModelRow[]) => onChange(visibility.toggled(rows)),
    onLeaveTop: () => field.current?.focus(),
  }

  function search(next: string): void {
    setText(next)
    // Otherwise the next search would still be limited to the agent that was picked in this one.
    if (!next.trim()) setFilterKind(undefined)
  }
  // `undefined` comes from the "All" entry, which clears the filter but keeps the selected agent.
  // An agent picked during a search is selected as well, so it stays on screen when the field is
  // cleared.
  function chooseProvider(kind: string | undefined): void {
    if (kind) onSelectKind(kind)
    if (!searchesAll) return
    setFilterKind(kind)
    // Forgets the mode or runtime chosen earlier for this agent, so that its results open without
    // one.
    if (kind) chooseSurface(kind, undefined)
  }
  function handleSearchKey(event: KeyboardEvent): void {
    // No key should trigger a shortcut while the user types, but the popover needs Tab to trap the focus.
    if (event.key !== 'Tab') event.stopPropagation()
    // During composition, Escape and the arrow keys belong to the input method.
    if (isComposing(event)) return
    // Closing has to happen here, since the event no longer reaches the handlers around the field.
    if (event.key === 'Escape') onClose()
    if (event.key !== 'ArrowDown') return
    // Keeps the caret in place while the focus moves to the first option in document order.
    // Without results, the focus stays in the field.
    event.preventDefault()
    root.current?.querySelector<HTMLElement>('[role=option]')?.focus()
  }

  return (
    <div ref={root} className="flex min-h-0 flex-1 flex-col">
      <SearchField
        ref={field}
        className="m-2 mb-0 shrink-0"
        label={t('Search models')}
        value={text}
        onChange={search}
        onKeyDown={handleSearchKey}
      />
      <div className="flex h-toolbar shrink-0 items-center border-b border-border pr-2 pl-3 text-xs text-muted">
        <span className="flex-1 tabular-nums">
          {t('{visibleCount} of {totalCount} visible', {
            visibleCount: visibility.countVisible(allRows),
            totalCount: allRows.length,
          })}
        </span>
        <Button size="sm" variant="ghost" onPress={() => onChange(visibility.allSet(allRows, 'shown'))}>
          {t('Show all')}
        </Button>
        <span aria-hidden>·</span>
        <Button size="sm" variant="ghost" onPress={() => onChange(visibility.allSet(allRows, 'hidden'))}>
          {t('Hide all')}
        </Button>
      </div>
      <div className={`flex min-h-0 flex-1 ${mobile ? 'flex-col' : ''}`}>
        {groups.length > 1 && (
          <VisibleModelsProviders
            matches={matches}
            isSearching={searchesAll}
            asChips={mobile}
            shownKind={shown?.kind}
            visibility={visibility}
            onChoose={chooseProvider}
          />
        )}
        {shown ? (
          <VisibleModelsPane
            key={shown.kind}
            {...list}
            group={shown}
            query={query}
            surfaceId={surfaceByKind[shown.kind]}
            onSurfaceChange={(id) => chooseSurface(shown.kind, id)}
          />
        ) : (
          <VisibleModelsList
            {...list}
            isSearching
            sections={matches.map(({ group, rows }) => ({ provider: group, items: rows, showsBadges: true }))}
          />
        )}
      </div>
    </div>
  )
}
