/*
 * Holds the pure logic behind the pull request list: nothing here loads data or changes its input.
 * Entries reached through several projects are reduced to one per key, then filtered and sorted
 * for display, and finally split into groups. The row key ties these steps together, because the
 * list also uses it to mark the selected row. Addresses are brought to one form by normalizeUrl
 * before they are compared, both when searching and when opening a pull request directly.
 */
import type {
  PrLabel,
  PrListSummary,
  PrSource,
  PrSummary,
} from '../../../contracts/records/git/pullRequest.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { parseUrl } from '../../../contracts/helpers/parseUrl.ts'
import { pullRequestDisplayState } from '../../../state/git/pullRequests/badgeState.ts'
import { prSourceKey } from '../../../state/git/pullRequests/pullRequestApi.ts'

export type PrListEntry = { project: Project; summary: PrListSummary }

/**
 * The type below is derived from this array, so a value added here is allowed everywhere at once.
 * The sort orders work the same way.
 */
export const PR_LIST_STATES = ['open', 'closed', 'merged', 'all'] as const
export type PrListState = (typeof PR_LIST_STATES)[number]

export const PR_LIST_SORTS = ['updated', 'readiness', 'largest', 'smallest'] as const
export type PrListSort = (typeof PR_LIST_SORTS)[number]

export type PrListFilters = {
  /**
   * Projects and accounts are stored as hidden rather than shown, so one added later is visible
   * without a change to the filters.
   */
  hiddenProjectIds: ReadonlySet<string>
  hiddenAccounts: ReadonlySet<string>
  draft: 'all' | 'only' | 'hide'
  review: 'all' | 'approved' | 'changes' | 'required' | 'none'
  checks: 'all' | 'passing' | 'failing' | 'pending'
  /** Matches pull requests with any of these labels. */
  labels: ReadonlySet<string>
}

export const DEFAULT_PR_LIST_FILTERS: PrListFilters = {
  hiddenProjectIds: new Set(),
  hiddenAccounts: new Set(),
  draft: 'all',
  review: 'all',
  checks: 'all',
  labels: new Set(),
}

/**
 * A set counts once, however many items it has. Three hidden projects together with `draft:
 * 'only'` give 2.
 */
export function countActiveFilters(filters: PrListFilters): number {
  const { hiddenProjectIds, hiddenAccounts, labels, draft, review, checks } = filters
  const sets = [hiddenProjectIds, hiddenAccounts, labels].filter(({ size }) => size > 0)
  return sets.length + [draft, review, checks].filter((choice) => choice !== 'all').length
}

/**
 * The state isn't part of the filters, so anything but the usual `open` adds one.
 */
export const filterBadgeCount = (state: PrListState, filters: PrListFilters): number =>
  countActiveFilters(filters) + (state === 'open' ? 0 : 1)

/**
 * Returns the key of a row in the list. If two projects use the same repository and account, its pull
 * requests have the same key in both. Falls back to the project if the source is unknown.
 */
export const prListKey = (source: PrSource | undefined, projectId: string, prNumber: number): string =>
  `${prSourceKey(source) ?? `project:${projectId}`}#${prNumber}`

export const prListEntryKey = ({ project, summary: { pr } }: PrListEntry): string =>
  prListKey(pr.source, project.id, pr.number)

/** Returns the key of the forge account through which the pull request was loaded. */
export function prListAccountKey({ pr }: PrListSummary, viewerLogin: string | undefined): string | undefined {
  // The JSON array keeps the parts apart, so the same login on two hosts gives two keys. Without
  // an account in the source, the viewer's login has to do.
  const { account } = pr.source ?? {}
  return account ? JSON.stringify([account.forge, account.host, account.login]) : viewerLogin
}

const REVIEWS = { approved: 'APPROVED', changes: 'CHANGES_REQUESTED', required: 'REVIEW_REQUIRED', none: '' }
const CHECKS = { passing: 'SUCCESS', failing: 'FAILURE', pending: 'PENDING' }

type View = {
  query: string
  filters: PrListFilters
  sort: PrListSort
  accountKey: (entry: PrListEntry) => string | undefined
}

export function filterAndSortPullRequests(
  entries: readonly PrListEntry[],
  { query, filters, sort, accountKey }: View,
): PrListEntry[] {
  const { draft, review, checks, labels, hiddenProjectIds, hiddenAccounts } = filters
  // Parsed once, outside the filter, instead of again for each entry.
  const matchesQuery = parsePullRequestQuery(query)
  return entries
    .filter((entry) => {
      const { pr, labels: own = [] } = entry.summary
      if (hiddenProjectIds.has(entry.project.id) || hiddenAccounts.has(accountKey(entry) ?? '')) return false
      // Compares two booleans: `only` drops what isn't a draft, and `hide` drops what is.
      if (draft !== 'all' && isDraft(pr) !== (draft === 'only')) return false
      // A missing decision is turned into the value that stands for `none`, so that choice finds
      // pull requests without a decision.
      if (review !== 'all' && (pr.reviewDecision ?? '') !== REVIEWS[review]) return false
      if (checks !== 'all' && pr.checksStatus !== CHECKS[checks]) return false
      // One shared label is enough here, and case counts. A typed `label:` differs on both points:
      // it ignores case, and several of them must all be present.
      if (labels.size > 0 && !own.some(({ name }) => labels.has(name))) return false
      return matchesQuery(entry)
    })
    .toSorted(comparePullRequests(sort))
}

const isDraft = (pr: PrSummary) => pullRequestDisplayState(pr) === 'draft'

/**
 * Parses a search: a URL, `label:`, `author:` and `is:draft`. All other words must appear in the title,
 * number, branches, repository, project, author or labels.
 */
export function parsePullRequestQuery(query: string): (entry: PrListEntry) => boolean {
  // An address is handled before the words, because the text searched below doesn't contain the
  // URL of the pull request.
  const address = normalizeUrl(query.trim())
  if (address) return ({ summary }) => isPageOf(summary.pr, address)

  const terms: string[] = []
  const labels: string[] = []
  const authors: string[] = []
  let draftsOnly = false
  // For `label:"needs review" fix` the first match has the prefix `label:` and the quoted text,
  // and the second has only the plain word `fix`. Quotes are the way to search for text with
  // spaces.
  for (const [, prefix = '', quoted, plain = ''] of query.matchAll(/(\w+:)?(?:"([^"]*)"|(\S+))/g)) {
    const value = (quoted ?? plain).trim().toLowerCase()
    // Empty quotes are skipped, since `label:""` would otherwise ask for a label without a name.
    if (!value) continue
    const kind = prefix.toLowerCase()
    // A prefix that isn't known is put back in front of its value, so a title such as `feat:login`
    // can still be found by typing it.
    if (kind === 'label:') labels.push(value)
    else if (kind === 'author:') authors.push(value.replace(/^@/, ''))
    else if (kind === 'is:' && value === 'draft') draftsOnly = true
    else terms.push(kind + value)
  }
  return ({ project, summary }) => {
    const { pr, author, repository, headBranch } = summary
    // `label:` is compared with whole names, so `label:bug` doesn't find "bugfix". The plain word
    // `bug` does, because the names are also part of the searched text.
    const own = (summary.labels ?? []).map(({ name }) => name.toLowerCase())
    const login = author?.login.toLowerCase() ?? ''
    const texts = [
      pr.title,
      repository,
      headBranch,
      pr.baseBranch,
      login,
      project.name,
      `#${pr.number}`,
      ...own,
    ]
    // The line breaks keep a word from matching across two fields, such as the end of the title
    // and the start of the repository.
    const haystack = texts.join('\n').toLowerCase()
    // Labels must all match, but one of several authors is enough, since a pull request has a
    // single author.
    return (
      (!draftsOnly || isDraft(pr)) &&
      labels.every((label) => own.includes(label)) &&
      (authors.length === 0 || authors.includes(login)) &&
      terms.every((term) => haystack.includes(term))
    )
  }
}

const sizeOf = ({ summary: { additions, deletions } }: PrListEntry) => additions + deletions

/**
 * Lower ranks come first, so `largest` negates the size: 300 changed lines become -300 and precede
 * -10. `updated` ranks all entries equally and leaves the order to the later comparisons.
 */
const RANKS: Record<PrListSort, (entry: PrListEntry) => number> = {
  updated: () => 0,
  readiness: ({ summary }) => pullRequestReadinessRank(summary.pr),
  largest: (entry) => -sizeOf(entry),
  smallest: sizeOf,
}

/**
 * A difference of 0 falls through to the next comparison: latest update, repository name, then
 * higher number. The dates are compared as text, which follows time only while they share one
 * format.
 */
export const comparePullRequests =
  (sort: PrListSort) =>
  (a: PrListEntry, b: PrListEntry): number =>
    RANKS[sort](a) - RANKS[sort](b) ||
    b.summary.pr.updatedAt.localeCompare(a.summary.pr.updatedAt) ||
    a.summary.repository.localeCompare(b.summary.repository) ||
    b.summary.pr.number - a.summary.pr.number

/** Ranks a pull request by how much is missing until it can be merged, with the least first. */
export function pullRequestReadinessRank(pr: PrSummary): number {
  const { mergeable, mergeStateStatus, checksStatus, reviewDecision } = pr
  // The first match wins, so the order of these lines is the rule. A closed pull request comes
  // last whatever its other fields say.
  if (pr.state === 'merged' || pr.state === 'closed') return 6
  if (isDraft(pr)) return 5
  if (mergeable === 'CONFLICTING' || mergeStateStatus === 'DIRTY') return 4
  // Must stay above the check for CLEAN: a pull request that is CLEAN but has a failed check gets
  // 3, not 0.
  if (checksStatus === 'FAILURE' || reviewDecision === 'CHANGES_REQUESTED') return 3
  if (mergeStateStatus === 'CLEAN' || (reviewDecision === 'APPROVED' && checksStatus === 'SUCCESS')) return 0
  // Pending checks may finish by themselves, so they rank ahead of the remaining cases, such as a
  // missing review.
  return checksStatus === 'PENDING' ? 1 : 2
}

export type PrListGroups = Record<'authored' | 'reviewing' | 'others', PrListEntry[]>

/**
 * Keeps the incoming order within each group, so the entries must be sorted beforehand. Each entry
 * lands in one group, and authorship wins over a requested review.
 */
export function groupPullRequests(entries: readonly PrListEntry[]): PrListGroups {
  const groups: PrListGroups = { authored: [], reviewing: [], others: [] }
  for (const entry of entries) {
    const { pr, reviewRequested } = entry.summary
    groups[pr.viewerDidAuthor ? 'authored' : reviewRequested ? 'reviewing' : 'others'].push(entry)
  }
  return groups
}

export type PrLabelFacet = PrLabel & { count: number }

/** Returns the labels of the pull requests, the most used ones first. */
export function collectPullRequestLabels(entries: readonly PrListEntry[]): PrLabelFacet[] {
  // Each label is copied before counting, so the entries stay unchanged. Apart from the count, the
  // fields come from the first label seen with that name.
  const facets = new Map<string, PrLabelFacet>()
  for (const label of entries.flatMap(({ summary }) => summary.labels ?? [])) {
    const known = facets.get(label.name)
    if (known) known.count += 1
    else facets.set(label.name, { ...label, count: 1 })
  }
  return [...facets.values()].toSorted((a, b) => b.count - a.count || a.name.localeCompare(b.name))
}

/** Finds the pull request by its number or URL. */
export function findPullRequestForQuery(
  query: string,
  entries: readonly PrListEntry[],
): PrListEntry | 'ambiguous' | undefined {
  const text = query.trim()
  // The whole text must be the number, so `#12 fix` remains an ordinary search.
  const [, number] = /^#(\d+)$/.exec(text) ?? []
  if (number) {
    const found = entries.filter(({ summary }) => summary.pr.number === Number(number))
    // Several repositories can have the same number, and opening one of them would be a guess. An
    // address names its repository, so the first match is enough below.
    return found.length > 1 ? 'ambiguous' : found[0]
  }
  const address = normalizeUrl(text)
  return address === undefined ? undefined : entries.find(({ summary }) => isPageOf(summary.pr, address))
}

/** Whether the address is that of the pull request, or of a page below it, such as its changed files. */
const isPageOf = ({ url }: PrSummary, address: string) =>
  `${address}/`.startsWith(`${normalizeUrl(url) ?? url}/`)

function normalizeUrl(text: string): string | undefined {
  const url = parseUrl(text)
  if (!url || !/^https?:$/.test(url.protocol)) return undefined
  return (url.origin + url.pathname.replace(/\/+$/, '')).toLowerCase()
}

/** Removes duplicates of a pull request. Prefers the one from a project on this machine. */
export function dedupePullRequestEntries(
  entries: readonly PrListEntry[],
  projects: readonly Pick<Project, 'id'>[],
): PrListEntry[] {
  const positions = new Map(projects.map(({ id }, index) => [id, index]))
  // Gives every local project a lower rank than any remote one. With 3 projects, local ones get 0
  // to 2, or 3 if not in the list, and remote ones start at 4.
  const rankOf = ({ project }: PrListEntry) =>
    (project.remoteServerId ? projects.length + 1 : 0) + (positions.get(project.id) ?? projects.length)
  const best = new Map<string, PrListEntry>()
  for (const entry of entries) {
    const key = prListEntryKey(entry)
    const held = best.get(key)
    // Replacing a value in a Map keeps the place of its key, so the result follows the first
    // appearance of each pull request. Equal ranks keep the earlier entry.
    if (!held || rankOf(entry) < rankOf(held)) best.set(key, entry)
  }
  return [...best.values()]
}

/** Keeps one project per repository, since all of them have the same pull requests. */
export function dedupeProjectsByRepository(
  projects: readonly Project[],
  identityOf: (project: Project) => string | null | undefined,
): Project[] {
  const chosen = new Map<string, Project>()
  for (const project of projects) {
    const identity = identityOf(project)
    const held = identity ? chosen.get(identity) : undefined
    // The first project of a repository stays chosen, unless it is remote and a local one follows.
    if (identity && (!held || (held.remoteServerId && !project.remoteServerId))) chosen.set(identity, project)
  }
  // Filtering the original array keeps its order even where a later project took over.
  // `identityOf` runs again here, so it must give the same answer in both passes.
  return projects.filter((project) => {
    const identity = identityOf(project)
    return !identity || chosen.get(identity) === project
  })
}
