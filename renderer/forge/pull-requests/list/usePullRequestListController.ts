/*
 * Holds the list's state, sort order and filters, and joins them with the loaded data into one
 * object for the list and its menus. The state goes into the data hook, so changing it loads other
 * pull requests, whereas the sort order and filters are only handed on. The loaded entries in turn
 * supply the labels and accounts that can be filtered.
 */
import { useMemo, useState } from 'react'
import type { Project } from '../../../contracts/records/projects/project.ts'
import {
  collectPullRequestLabels,
  DEFAULT_PR_LIST_FILTERS,
  filterBadgeCount,
  type PrLabelFacet,
  type PrListFilters,
  type PrListSort,
  type PrListState,
} from './filterPullRequests.ts'
import { type PrListData, usePullRequestListData } from './usePullRequestListData.ts'

export type PrListFilterControls = {
  state: PrListState
  onStateChange: (state: PrListState) => void
  filters: PrListFilters
  onFiltersChange: (filters: PrListFilters) => void
  labels: readonly PrLabelFacet[]
  projects: readonly Project[]
  accounts: readonly (readonly [key: string, label: string])[]
}

export type PrListController = {
  sort: PrListSort
  setSort: (sort: PrListSort) => void
  state: PrListState
  filters: PrListFilters
  data: PrListData
  filterControls: PrListFilterControls
  filterCount: number
  clearFilters: () => void
}

/**
 * Returns the list of pull requests with its filters and sort order, which are reset when the component
 * unmounts.
 */
export function usePullRequestListController(remoteDesktopId?: string): PrListController {
  const [state, setState] = useState<PrListState>('open')
  const [sort, setSort] = useState<PrListSort>('updated')
  const [filters, setFilters] = useState(DEFAULT_PR_LIST_FILTERS)
  const data = usePullRequestListData(remoteDesktopId, state)
  const { entries, projects, accountKey } = data

  const labels = useMemo(() => collectPullRequestLabels(entries), [entries])
  // Entries without an account key drop out, because `flatMap` flattens the empty array away, and
  // the set removes repeats. Sorting goes by the visible label, not by the key.
  const accounts = [...new Set(entries.flatMap((entry) => accountKey(entry) ?? []))]
    .map((key) => [key, accountLabel(key)] as const)
    .toSorted(([, a], [, b]) => a.localeCompare(b))
  return {
    state,
    sort,
    setSort,
    filters,
    data,
    filterControls: {
      state,
      onStateChange: setState,
      filters,
      onFiltersChange: setFilters,
      labels,
      projects,
      accounts,
    },
    filterCount: filterBadgeCount(state, filters),
    // Resets the state too, because it is offered in the same menu as the filters. The sort order
    // is kept.
    clearFilters() {
      setFilters(DEFAULT_PR_LIST_FILTERS)
      setState('open')
    },
  }
}

/**
 * Returns a readable label for an account's key. If the host hasn't reported the account, the key is only the
 * login name.
 */
function accountLabel(key: string): string {
  // A key that starts with a bracket is a JSON array of three strings, the first of which isn't
  // shown. With the host `forge` and the login `ana`, the label is "ana · forge".
  if (!key.startsWith('[')) return key
  const [, host, login] = JSON.parse(key) as [string, string, string]
  return `${login} · ${host.replace(/^https:\/\//, '')}`
}
