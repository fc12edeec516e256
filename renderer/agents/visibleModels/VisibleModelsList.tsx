import { Zap } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useState } from 'react'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { SelectionStateLabel, TriStateCheck } from '../../settings/widgets/TriStateCheck.tsx'
import { AgentProviderIcon } from '../icon/AgentProviderIcon.tsx'
import { splitModelLabel } from '../menu/modelPickRows.ts'
import type { ModelVisibility } from './modelVisibility.ts'
import type { VisibleModelRow, VisibleModelsGroup, VisibleModelsItem } from './visibleModelsGroup.ts'

export type VisibleModelsListProps = {
  /** A section with a `provider` starts with an option that selects all its rows. */
  sections: readonly {
    provider?: VisibleModelsGroup
    items: readonly VisibleModelsItem[]
    showsBadges: boolean
  }[]
  isSearching: boolean
  label: string
  visibility: ModelVisibility
  onToggle: (rows: readonly VisibleModelRow[]) => void
  /**
   * Enables or disables an agent as a whole, and keeps the selection of its models. Undefined if that isn't
   * possible.
   */
  onToggleProvider?: (provider: VisibleModelsGroup) => void
  onLeaveTop: () => void
}

export function VisibleModelsList({
  sections,
  isSearching,
  label,
  visibility,
  onToggle,
  onToggleProvider,
  onLeaveTop,
}: VisibleModelsListProps) {
  const { mobile } = useResponsiveMenuMode()
  const [focusedId, setFocusedId] = useState<string>()
  const ids = sections.flatMap(({ provider, items }) => [
    ...(provider ? [providerOptionId(provider)] : []),
    ...items.map(({ id }) => id),
  ])
  if (ids.length === 0)
    return <p className="flex-1 p-6 text-center text-sm text-muted">{t('No matching models.')}</p>
  const tabStop = ids.find((id) => id === focusedId) ?? ids[0]

  function handleKey(event: KeyboardEvent<HTMLElement>, id: string, toggle: () => void): void {
    const at = ids.indexOf(id)
    const last = ids.length - 1
    const next = { ArrowDown: Math.min(at + 1, last), ArrowUp: at - 1, Home: 0, End: last }[event.key]
    if (event.key === 'Enter' || event.key === ' ') toggle()
    else if (next === undefined) return
    else if (next < 0) onLeaveTop()
    else
      event.currentTarget
        .closest('[role=listbox]')
        ?.querySelectorAll<HTMLElement>('[role=option]')
        [next]?.focus()
    event.preventDefault()
  }

  function option(
    id: string,
    rows: readonly VisibleModelRow[],
    content: ReactNode,
    className = '',
    toggle = () => onToggle(rows),
  ) {
    const state = visibility.stateOf(rows)
    return (
      <div
        key={id}
        role="option"
        data-option-id={id}
        aria-selected={state === 'all'}
        tabIndex={id === tabStop ? 0 : -1}
        className={`quorvane-menu-item group flex min-h-row cursor-default items-center gap-2 rounded-md px-2 text-sm outline-none hover:bg-default-soft focus-visible:bg-default-soft-hover ${state === 'none' ? 'text-muted' : ''} ${className}`}
        onFocus={() => setFocusedId(id)}
        onClick={toggle}
        onKeyDown={(event) => handleKey(event, id, toggle)}
      >
        <TriStateCheck state={state} />
        {content}
        <SelectionStateLabel state={state} />
      </div>
    )
  }

  const heading = (name: string, rows: readonly VisibleModelRow[], icon?: ReactNode) => (
    <>
      {icon}
      <span className="min-w-0 flex-1 truncate font-medium">{name}</span>
      <span className="text-xs text-muted tabular-nums">
        {visibility.countVisible(rows)}/{rows.length}
      </span>
    </>
  )

  return (
    <div
      role="listbox"
      aria-multiselectable
      aria-label={label}
      className={`quorvane-menu relative min-h-0 min-w-0 flex-1 overflow-y-auto p-1 ${mobile ? 'm-sheet-list pb-[env(safe-area-inset-bottom)]' : ''}`}
    >
      {sections.map(({ provider, items, showsBadges }) => {
        const underHeaders = new Set(items.flatMap((item) => (item.type === 'model' ? [] : item.modelRows)))
        const options = items.map((item) =>
          item.type === 'model'
            ? option(
                item.id,
                [item],
                <VisibleModelOption row={item} showsOrigin={isSearching} showsBadges={showsBadges} />,
                underHeaders.has(item) ? 'pl-7' : '',
              )
            : option(item.id, item.modelRows, heading(item.label, item.modelRows)),
        )
        if (!provider) return options
        const { kind, icon, label: name } = provider
        const rows = items.filter((item) => item.type === 'model')
        return (
          <div key={kind} role="group" aria-label={name} className="not-first:mt-2">
            {option(
              providerOptionId(provider),
              rows,
              heading(
                name,
                rows,
                <AgentProviderIcon kind={kind} icon={icon} fallbackLabel={name} className="size-4" />,
              ),
              '',
              onToggleProvider && (() => onToggleProvider(provider)),
            )}
            {options}
          </div>
        )
      })}
    </div>
  )
}

const providerOptionId = ({ kind }: VisibleModelsGroup) => `search-provider:${kind}`

function VisibleModelOption({
  row,
  showsOrigin,
  showsBadges,
}: {
  row: VisibleModelRow
  showsOrigin: boolean
  showsBadges: boolean
}) {
  const { name, hint } = splitModelLabel(row.label)
  const details = [hint, row.contextDescription].filter(Boolean).join(' · ')
  const places = [showsOrigin && row.subLabel, ...(showsBadges ? row.surfaceBadges : [])].filter(Boolean)
  return (
    <>
      <span className="truncate">{name}</span>
      {row.supportsFast && (
        <Zap role="img" aria-label={t('Has a fast mode')} className="size-3 shrink-0 text-muted" />
      )}
      <span className="min-w-0 flex-1 truncate text-xs text-muted">{details && `· ${details}`}</span>
      {places.length > 0 && <span className="shrink-0 text-xs text-muted">{places.join(' · ')}</span>}
    </>
  )
}
