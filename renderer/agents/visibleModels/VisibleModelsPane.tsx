import type { ComponentProps, KeyboardEvent } from 'react'
import { t } from '../../frame/text/t.ts'
import { TriStateCheck } from '../../settings/widgets/TriStateCheck.tsx'
import { AgentProviderIcon } from '../icon/AgentProviderIcon.tsx'
import { matchingRows } from './modelVisibility.ts'
import type { VisibleModelsGroup } from './visibleModelsGroup.ts'
import { VisibleModelsList, type VisibleModelsListProps } from './VisibleModelsList.tsx'

type Props = Omit<VisibleModelsListProps, 'sections' | 'isSearching'> & {
  group: VisibleModelsGroup
  query: string
  /** The mode or runtime of the agent whose models are shown. Undefined to show all of them. */
  surfaceId: string | undefined
  onSurfaceChange: (id: string | undefined) => void
}

/** The models of one agent. */
export function VisibleModelsPane({ group, query, surfaceId, onSurfaceChange, ...list }: Props) {
  const { kind, icon, label, surfaces, unifiedModels, unifiedItems } = group
  const surface = surfaces.find(({ id }) => id === surfaceId)
  const rows = matchingRows(group, surface?.models ?? unifiedModels, query)
  const state = list.visibility.stateOf(rows)
  const tabs = [{ id: undefined, label: t('All'), models: unifiedModels }, ...surfaces]

  function handleTabKey(event: KeyboardEvent<HTMLElement>): void {
    const at = tabs.findIndex(({ id }) => id === surface?.id)
    const step = { ArrowRight: at + 1, ArrowLeft: at - 1, Home: 0, End: -1 }[event.key]
    if (step === undefined) return
    event.preventDefault()
    const next = (step + tabs.length) % tabs.length
    onSurfaceChange(tabs[next]?.id)
    event.currentTarget.parentElement?.querySelectorAll('button')[next]?.focus()
  }

  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <button
        type="button"
        role="checkbox"
        aria-checked={state === 'some' ? 'mixed' : state === 'all'}
        disabled={rows.length === 0}
        className="group mx-1 mt-1 flex h-row shrink-0 items-center gap-2 rounded-md px-2 text-start text-sm font-medium -outline-offset-2 outline-focus focus-visible:outline-2 enabled:hover:bg-default-soft"
        onClick={() => list.onToggle(rows)}
      >
        <TriStateCheck state={state} />
        <AgentProviderIcon kind={kind} icon={icon} fallbackLabel={label} tone="active" className="size-4" />
        <span className="min-w-0 flex-1 truncate">{surface ? `${label} · ${surface.label}` : label}</span>
        <span className="text-xs font-normal text-muted tabular-nums">
          {list.visibility.countVisible(rows)} / {rows.length}
        </span>
      </button>
      {surfaces.length > 1 && (
        <div
          role="tablist"
          aria-label={t('Ways to run {agent}', { agent: label })}
          className="flex shrink-0 gap-1 overflow-x-auto px-2 pt-1"
        >
          {tabs.map((tab) => (
            <VisibleModelsSurfaceTab
              key={tab.id ?? ''}
              label={tab.label}
              count={matchingRows(group, tab.models, query).length}
              isSelected={tab.id === surface?.id}
              onClick={() => onSurfaceChange(tab.id)}
              onKeyDown={handleTabKey}
            />
          ))}
        </div>
      )}
      <VisibleModelsList
        {...list}
        isSearching={query !== ''}
        sections={[{ items: query ? rows : (surface?.items ?? unifiedItems), showsBadges: !surface }]}
      />
    </div>
  )
}

function VisibleModelsSurfaceTab({
  label,
  count,
  isSelected,
  ...events
}: { label: string; count: number; isSelected: boolean } & Pick<
  ComponentProps<'button'>,
  'onClick' | 'onKeyDown'
>) {
  return (
    <button
      type="button"
      role="tab"
      aria-selected={isSelected}
      tabIndex={isSelected ? 0 : -1}
      className="h-(--control-height-sm) shrink-0 rounded-md px-2 text-xs text-muted -outline-offset-2 outline-focus hover:text-foreground focus-visible:outline-2 aria-selected:bg-default-soft-hover aria-selected:text-foreground"
      {...events}
    >
      {label} <span className="tabular-nums">{count}</span>
    </button>
  )
}
