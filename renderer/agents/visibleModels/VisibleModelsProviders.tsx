/*
 * Renders the choice of agent in two layouts that share one set of props: a column of rows, or a
 * scrolling line of chips. It holds no state. The panel passes in the agents with their matching
 * rows and the kind that is shown, and learns of a choice through `onChoose`.
 */
import type { ReactNode } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { AgentProviderIcon } from '../icon/AgentProviderIcon.tsx'
import type { ModelVisibility } from './modelVisibility.ts'
import type { VisibleModelRow, VisibleModelsGroup } from './visibleModelsGroup.ts'

/**
 * `rows` are the rows that match the search, not necessarily all of the agent's models, and the
 * counts are based on them.
 */
type Props = {
  matches: readonly { group: VisibleModelsGroup; rows: readonly VisibleModelRow[] }[]
  isSearching: boolean
  asChips: boolean
  /** The agent whose models are shown. Undefined while search results of all agents are shown. */
  shownKind: string | undefined
  visibility: ModelVisibility
  /**
   * Called with undefined for "All", which is only offered during a search.
   */
  onChoose: (kind: string | undefined) => void
}

/** The list of agents, next to the models or as chips above them. */
export function VisibleModelsProviders({
  matches,
  isSearching,
  asChips,
  shownKind,
  visibility,
  onChoose,
}: Props) {
  // A single matching agent makes the chips pointless, as "All" and that agent would give the same
  // results. The column stays for one match and only goes away when there are none.
  if (isSearching && matches.length < (asChips ? 2 : 1)) return null
  const Choice = asChips ? VisibleModelsChip : VisibleModelsProviderItem
  // For three matching rows, one of them hidden, this gives "3" on a chip during a search and
  // "2/3" otherwise.
  const countOf = (rows: readonly VisibleModelRow[]) =>
    asChips && isSearching ? `${rows.length}` : `${visibility.countVisible(rows)}/${rows.length}`
  return (
    <div
      role="group"
      aria-label={t('Agents')}
      className={`flex shrink-0 ${asChips ? 'gap-1.5 overflow-x-auto p-2' : 'w-48 flex-col gap-px overflow-y-auto border-r border-border p-1'}`}
    >
      {isSearching && (
        <Choice
          label={t('All')}
          count={countOf(matches.flatMap(({ rows }) => rows))}
          isSelected={!shownKind}
          onPress={() => onChoose(undefined)}
        />
      )}
      {isSearching && !asChips && <hr className="my-1 border-border" />}
      {matches.map(({ group: { kind, label, icon }, rows }) => {
        const isSelected = kind === shownKind
        // Dims the icon of an agent whose listed rows are all hidden. A row that is still visible
        // in one mode is enough to prevent this.
        const isDimmed = !isSelected && visibility.countVisible(rows) === 0
        return (
          <Choice
            key={kind}
            label={label}
            count={countOf(rows)}
            icon={
              <AgentProviderIcon
                kind={kind}
                icon={icon}
                fallbackLabel={label}
                tone={isSelected ? 'active' : 'inactive'}
                className={`size-4 shrink-0 ${isDimmed ? 'opacity-45' : ''}`}
              />
            }
            isSelected={isSelected}
            onPress={() => onChoose(kind)}
          />
        )
      })}
    </div>
  )
}

type ChoiceProps = {
  label: string
  count: string
  /**
   * Missing for "All", which belongs to no single agent.
   */
  icon?: ReactNode
  isSelected: boolean
  onPress: () => void
}

/**
 * `aria-current` is left out rather than set to false, because React would write it as "false" and
 * the `aria-[current]` style applies whenever the attribute is present.
 */
function VisibleModelsProviderItem({ label, count, icon, isSelected, onPress }: ChoiceProps) {
  return (
    <button
      type="button"
      aria-current={isSelected || undefined}
      className="flex h-row shrink-0 items-center gap-2 rounded-md px-2 text-start text-sm -outline-offset-2 outline-focus hover:bg-default-soft focus-visible:outline-2 aria-[current]:bg-default-soft-hover"
      onClick={onPress}
    >
      {icon}
      <span className="min-w-0 flex-1 truncate">{label}</span>
      <span className="text-xs text-muted tabular-nums">{count}</span>
    </button>
  )
}

/**
 * Chips act as toggle buttons, so the selection is announced through `aria-pressed`.
 */
function VisibleModelsChip({ label, count, icon, isSelected, onPress }: ChoiceProps) {
  return (
    <Button
      size="sm"
      variant={isSelected ? 'secondary' : 'ghost'}
      aria-pressed={isSelected}
      className="shrink-0"
      onPress={onPress}
    >
      {icon}
      {label}
      <span className="text-muted tabular-nums">{count}</span>
    </Button>
  )
}
