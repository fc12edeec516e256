/*
 * Turns the sort order, state and filters of the pull request list into sections of checkable menu
 * items, and shows them in one menu for sorting and one for filtering. Nothing is stored here: the
 * check marks are computed from the controller on each render, and selecting an item calls back
 * into it, which leads to the next render. Filter changes pass on a whole new filters object
 * instead of altering the current one. The state titles serve twice, as menu labels and as the
 * start of the list's summary.
 */
import type { ReactElement } from 'react'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { PrLabelChip } from '../parts/PrLabelChip.tsx'
import {
  type ActionMenuItem,
  type ActionMenuSection,
  ResponsiveActionMenu,
} from '../parts/ResponsiveActionMenu.tsx'
import type { PrListFilters, PrListSort, PrListState } from './filterPullRequests.ts'
import type { PrListController } from './usePullRequestListController.ts'

/**
 * Needs a message for each id in the union, so a value added to `PrListSort`, for example, fails
 * type checking until it has a label here.
 */
type Options<Id extends string> = Readonly<Record<Id, Message>>

const SORTS: Options<PrListSort> = {
  updated: msg('Last updated'),
  readiness: msg('Closest to merging'),
  largest: msg('Largest change'),
  smallest: msg('Smallest change'),
}
export const PR_STATE_TITLES: Options<PrListState> = {
  open: msg('Open pull requests', 'those that are open'),
  closed: msg('Closed pull requests'),
  merged: msg('Merged pull requests'),
  all: msg('All pull requests'),
}
const DRAFTS: Options<PrListFilters['draft']> = {
  all: msg('With drafts'),
  only: msg('Drafts only'),
  hide: msg('Without drafts'),
}
const REVIEWS: Options<PrListFilters['review']> = {
  all: msg('Any review'),
  approved: msg('Approved'),
  changes: msg('Changes requested'),
  required: msg('Review required'),
  none: msg('No review yet'),
}
const CHECKS: Options<PrListFilters['checks']> = {
  all: msg('Any checks'),
  passing: msg('Checks passed'),
  failing: msg('Checks failed'),
  pending: msg('Checks running'),
}

/** A menu section in which one option is selected. */
export function choiceSection<Id extends string>(
  id: string,
  title: string,
  options: Options<Id>,
  chosen: Id,
  onChoose: (id: Id) => void,
): ActionMenuSection {
  // Keys come back in the order in which the record's literal lists them, so reordering a record
  // reorders its menu. The cast is needed because `Object.keys` is typed as returning plain
  // strings.
  const ids = Object.keys(options) as Id[]
  return {
    id,
    title,
    items: ids.map((option) => ({
      id: `${id}:${option}`,
      label: t(options[option]),
      checked: option === chosen,
      // Selecting the option that is already checked passes the same id again, so a choice can be
      // replaced but not switched off.
      onSelect: () => onChoose(option),
    })),
  }
}

export const sortSection = ({ sort, setSort }: PrListController): ActionMenuSection =>
  choiceSection('sort', t('Sort by'), SORTS, sort, setSort)

/**
 * Builds a new set in both cases, because the given one belongs to React state and must stay
 * unchanged. With `a` and `b` in the set, toggling `b` gives just `a`, and toggling `c` gives `a`,
 * `b` and `c`.
 */
const toggled = (set: ReadonlySet<string>, id: string): ReadonlySet<string> =>
  set.has(id) ? new Set([...set].filter((one) => one !== id)) : new Set([...set, id])

/**
 * The state has its own setter because it isn't one of the filters. Projects and accounts get an
 * empty item list when there are fewer than two, since hiding the only one would leave nothing to
 * list.
 */
export function filterSections(controller: PrListController): ActionMenuSection[] {
  const { filterControls: controls, filterCount, clearFilters } = controller
  const { filters, onFiltersChange } = controls
  // Spreads over the filters of this render. Fields that change together must go into one call: a
  // second call before the next render would start from the same old filters and undo the first.
  const change = (fields: Partial<PrListFilters>) => onFiltersChange({ ...filters, ...fields })
  /**
   * Returns the menu item that shows or hides a project or account. The filter stores the hidden ones, so
   * that new ones are visible by default.
   */
  const shown = (kind: 'hiddenProjectIds' | 'hiddenAccounts', id: string, label: string): ActionMenuItem => ({
    id: `${kind}:${id}`,
    label,
    checked: !filters[kind].has(id),
    keepOpen: true,
    // Works inversely to the check mark. If `p1` is hidden, selecting it removes it from the set
    // and checks the item; selecting a visible `p2` adds it to the set and unchecks it.
    onSelect: () => change({ [kind]: toggled(filters[kind], id) }),
  })
  const { projects, accounts } = controls
  return [
    choiceSection('state', t('State'), PR_STATE_TITLES, controls.state, controls.onStateChange),
    choiceSection('drafts', t('Drafts'), DRAFTS, filters.draft, (draft) => change({ draft })),
    choiceSection('review', t('Review'), REVIEWS, filters.review, (review) => change({ review })),
    choiceSection('checks', t('Checks'), CHECKS, filters.checks, (checks) => change({ checks })),
    {
      id: 'labels',
      title: t('Labels'),
      items: controls.labels.map((label) => ({
        id: `labels:${label.name}`,
        label: label.name,
        labelContent: (
          <span className="flex min-w-0 items-center gap-2">
            <PrLabelChip label={label} />
            <span className="text-xs text-muted tabular-nums">{label.count}</span>
          </span>
        ),
        checked: filters.labels.has(label.name),
        keepOpen: true,
        // Unlike the hidden projects and accounts, this set holds the labels that are checked, so
        // several can be selected at once.
        onSelect: () => change({ labels: toggled(filters.labels, label.name) }),
      })),
    },
    {
      id: 'projects',
      title: t('Projects'),
      items: projects.length > 1 ? projects.map(({ id, name }) => shown('hiddenProjectIds', id, name)) : [],
    },
    {
      id: 'accounts',
      title: t('Accounts'),
      items: accounts.length > 1 ? accounts.map(([key, label]) => shown('hiddenAccounts', key, label)) : [],
    },
    {
      id: 'action',
      items: [
        {
          id: 'action:clear',
          label: t('Clear filters'),
          disabled: filterCount === 0,
          onSelect: clearFilters,
        },
      ],
    },
  ]
}

type MenuProps = { controller: PrListController; trigger: ReactElement<{ onPress?: () => void }> }

export const PrListSortMenu = ({ controller, trigger }: MenuProps) => (
  <ResponsiveActionMenu label={t('Sort by')} sections={[sortSection(controller)]} trigger={trigger} />
)

export const PrListFilterMenu = ({ controller, trigger }: MenuProps) => (
  <ResponsiveActionMenu
    label={t('Filter pull requests')}
    sections={filterSections(controller)}
    trigger={trigger}
    placement="bottom start"
    menuClassName="max-h-[70vh] overflow-y-auto"
  />
)

/** The state that the list shows, such as open pull requests, with the number of active filters. */
export function filterSummary({ state, filterCount }: PrListController): string {
  // With the state `open` and a count of 2, the English result is "Open pull requests · 2
  // filters"; with a count of 0, it is the title alone.
  const title = t(PR_STATE_TITLES[state])
  if (filterCount === 0) return title
  const filters = t('{filterCount, plural, one {# filter} other {# filters}}', { filterCount })
  return `${title} · ${filters}`
}
