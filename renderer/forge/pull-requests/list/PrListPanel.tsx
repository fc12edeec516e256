/*
 * Renders the entries that a controller supplies, while the panel itself keeps only the search
 * text and a notice for a failed lookup. On each render the entries pass through the query, the
 * filters and the sort order, and PrGroups splits what is left into collapsible sections of rows.
 * If nothing is left, NothingListed picks the reason to show. Enter in the search field takes
 * another path: it looks for one exact pull request among the unfiltered entries and opens it. A
 * compact layout swaps the filter menu at the top for a toolbar after the list.
 */
import { ChevronDown, ChevronRight, GitPullRequest, ListFilter, RefreshCw } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { SearchField } from '../../../frame/controls/SearchField.tsx'
import { i18n } from '../../../frame/text/i18n.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { isComposing } from '../../../frame/util/isComposing.ts'
import { useReviewHostOnline } from '../../../remote/browserClient/reviewOwner.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { MobileMachineToolbar } from '../../../shell/phone/MobileMachineToolbar.tsx'
import { MobileCircleButton } from '../../../shell/phone/pageSlots.tsx'
import { ResponsiveActionMenu } from '../parts/ResponsiveActionMenu.tsx'
import {
  filterAndSortPullRequests,
  findPullRequestForQuery,
  groupPullRequests,
  type PrListEntry,
  type PrListGroups,
  prListEntryKey,
} from './filterPullRequests.ts'
import { filterSections, filterSummary, PrListFilterMenu, sortSection } from './listMenus.tsx'
import { PrListRow } from './PrListRow.tsx'
import type { PrListController } from './usePullRequestListController.ts'

type Props = {
  /**
   * Owns the entries, filters and sort order. The panel only reads them and passes the controller
   * on to the menus that change them.
   */
  controller: PrListController
  /** The key of the open pull request. */
  selectedKey?: string | undefined
  onOpen: (entry: PrListEntry) => void
  /** Adds a menu to select the machine. Used on phones. */
  machine?: { id: string; onChange: (id: string) => void }
}

/**
 * The Record type makes a group without a title a compile error. The order of the keys is also the
 * order of the sections on screen.
 */
export const PR_GROUP_TITLES: Record<keyof PrListGroups, Message> = {
  authored: msg('Created by you'),
  reviewing: msg('Waiting for your review'),
  others: msg('Others'),
}
/**
 * Object.keys returns plain strings in insertion order, so the cast restores the key type and the
 * sections come out as authored, reviewing, others.
 */
export const PR_GROUPS = Object.keys(PR_GROUP_TITLES) as (keyof PrListGroups)[]

/**
 * Shared by the note below a cut-off list and by the empty state, where it explains why a search
 * may miss an older pull request.
 */
const ONLY_NEWEST = msg('Only the most recently updated pull requests of each project are listed.')

/** The pull requests of all projects in the workspace, with search, filters and three groups. */
export function PrListPanel({ controller, selectedKey, onOpen, machine }: Props) {
  const isCompact = useCompactLayout()
  // Being offline only adds a warning. The entries loaded so far stay listed and can still be
  // opened.
  const isOnline = useReviewHostOnline()
  const [query, setQuery] = useState('')
  // Set only by Enter. Each change of the search text clears it, so the notice can't outlast the
  // text it was about.
  const [isNotFound, setNotFound] = useState(false)
  const { data, filters, sort } = controller
  const { entries, accountKey } = data
  // Works on the full entries each time, so clearing the search or a filter brings rows back
  // without loading them again.
  const visible = filterAndSortPullRequests(entries, { query, filters, sort, accountKey })

  function search(text: string): void {
    setQuery(text)
    setNotFound(false)
  }
  function openDirectly(event: KeyboardEvent): void {
    // Enter that confirms a composition, as in Japanese input, must not open a pull request while
    // the user is still writing.
    if (event.key !== 'Enter' || isComposing(event)) return
    // Searches all entries rather than the visible ones, so `#12` opens a pull request that the
    // current filters hide.
    const found = findPullRequestForQuery(query, entries)
    if (found && found !== 'ambiguous') {
      // Empties the field first, so the full list is back when the user returns to it.
      search('')
      onOpen(found)
    } else setNotFound(/^(#\d+$|https?:\/\/)/i.test(query.trim()))
  }

  // Failures are reduced to their distinct messages, with one card for each. If projects A and B
  // fail with one message and C with another, two cards appear, above whatever the other projects
  // did load.
  return (
    <div className="relative flex h-full min-h-0 flex-col">
      <div className="flex flex-col gap-2 px-2 pt-2 pb-1">
        {!isCompact && (
          <PrListFilterMenu
            controller={controller}
            trigger={
              <Button size="sm" variant="ghost" className="w-full justify-start px-2">
                <ListFilter />
                <span className="min-w-0 flex-1 truncate text-left">{filterSummary(controller)}</span>
                <ChevronDown className="text-muted" />
              </Button>
            }
          />
        )}
        <SearchField
          label={t('Search pull requests')}
          placeholder={t('Search, #number or address')}
          value={query}
          onChange={search}
          onKeyDown={openDirectly}
        />
        {isNotFound && (
          <p role="status" className="px-2 text-xs text-muted">
            {t('No listed pull request has this number or address.')}
          </p>
        )}
        {!isOnline && (
          <p role="status" className="px-2 text-xs text-warning">
            {t('The host that loads pull requests is offline. This list may be out of date.')}
          </p>
        )}
      </div>
      <div className={`min-h-0 flex-1 overflow-y-auto px-2 ${isCompact ? 'pb-20' : 'pb-2'}`}>
        {[...new Set(data.failures.map(({ message }) => message))].map((message) => (
          <PrListFailureCard
            key={message}
            message={message}
            projects={data.failures
              .filter((one) => one.message === message)
              .map(({ project }) => project.name)}
          />
        ))}
        {visible.length > 0 ? (
          <>
            <PrGroups visible={visible} all={entries} selectedKey={selectedKey} onOpen={onOpen} />
            {data.hasMore && <p className="p-2 text-xs text-muted">{t(ONLY_NEWEST)}</p>}
          </>
        ) : (
          <NothingListed controller={controller} />
        )}
        {data.loading && visible.length > 0 && (
          <div className="grid place-items-center p-3 text-muted">
            <PixelLoader size="xs" />
          </div>
        )}
      </div>
      {isCompact && <PrListPhoneToolbar controller={controller} machine={machine} />}
    </div>
  )
}

/**
 * `visible` holds the rows to draw, while `all` is used only to decide whether rows name their
 * repository.
 */
type GroupsProps = Pick<Props, 'selectedKey' | 'onOpen'> & {
  visible: readonly PrListEntry[]
  all: readonly PrListEntry[]
}

function PrGroups({ visible, all, selectedKey, onOpen }: GroupsProps) {
  // Holds the closed groups rather than the open ones, so a group that appears later starts open.
  // The state is lost when no row is visible, because the panel then renders NothingListed in
  // place of this component.
  const [collapsed, setCollapsed] = useState<readonly string[]>([])
  const groups = groupPullRequests(visible)
  // Counted over all entries, so the repository names don't come and go while a search narrows the
  // list to one repository.
  const showRepository = new Set(all.map(({ summary }) => summary.repository)).size > 1
  // Empty groups are left out together with their heading, so the count in a heading is at least
  // 1.
  return PR_GROUPS.filter((id) => groups[id].length > 0).map((id) => {
    const isOpen = !collapsed.includes(id)
    const Chevron = isOpen ? ChevronDown : ChevronRight
    return (
      <section key={id} className="pb-2">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setCollapsed(isOpen ? [...collapsed, id] : collapsed.filter((one) => one !== id))}
          className="flex h-row w-full items-center gap-1.5 rounded-md px-2 text-xs font-medium text-muted outline-focus hover:text-foreground focus-visible:outline-2"
        >
          <Chevron aria-hidden className="size-3.5" />
          <span className="truncate">{t(PR_GROUP_TITLES[id])}</span>
          <span className="tabular-nums opacity-80">{groups[id].length}</span>
        </button>
        {isOpen &&
          groups[id].map((entry) => {
            // Must be built the same way as `selectedKey`, or no row is marked. It is also the
            // React key, so the entries must be free of duplicates by the time they get here.
            const key = prListEntryKey(entry)
            const selected = key === selectedKey
            return <PrListRow key={key} {...{ entry, selected, showRepository, onOpen }} />
          })}
      </section>
    )
  })
}

function NothingListed({
  controller: { data, clearFilters, filterCount },
}: {
  controller: PrListController
}) {
  // The order of these checks matters. While loading, an empty list proves nothing, so the loader
  // comes before any claim that there are no projects or pull requests.
  if (data.loading) return <CenteredLoader />
  if (data.projects.length === 0) {
    return <EmptyState icon={GitPullRequest} title={t('Add a project to see its pull requests.')} />
  }
  // Entries exist but none is visible, so the search or the filters hid them. The button appears
  // only with active filters, since clearing them would not help if the search text alone matches
  // nothing.
  if (data.entries.length > 0) {
    return (
      <EmptyState
        icon={GitPullRequest}
        title={t('No matching pull requests.')}
        description={data.hasMore && t(ONLY_NEWEST)}
      >
        {filterCount > 0 && (
          <Button size="sm" variant="secondary" onPress={clearFilters}>
            {t('Clear filters')}
          </Button>
        )}
      </EmptyState>
    )
  }
  // With failures, the cards above already explain the empty list, and saying that there are no
  // pull requests could be false.
  return data.failures.length > 0 ? null : (
    <EmptyState icon={GitPullRequest} title={t('There are no pull requests.')} />
  )
}

/** Combines the projects with the same error: a user who is signed out gets it for each of them. */
function PrListFailureCard({ projects, message }: { projects: readonly string[]; message: string }) {
  // Intl.ListFormat joins the names by the rules of the current language, such as "A, B, and C" in
  // American English.
  return (
    <div role="alert" className="mb-2 rounded-md bg-danger-soft px-3 py-2 text-xs wrap-anywhere">
      <p className="font-medium">
        {t("The pull requests of {projects} can't be loaded", {
          projects: new Intl.ListFormat(i18n.locale).format(projects),
        })}
      </p>
      <p>{message}</p>
    </div>
  )
}

/**
 * `machine` is optional here too. Without it the toolbar gets neither an id nor a change handler.
 */
type ToolbarProps = Pick<Props, 'controller' | 'machine'>

function PrListPhoneToolbar({ controller, machine }: ToolbarProps) {
  const { data, filterCount } = controller
  // Names the menu, and also the button while no filter is active. With active filters the button
  // is named by their summary instead, so a screen reader gets more than the bare number in the
  // badge.
  const label = t('Filter pull requests')
  return (
    <MobileMachineToolbar
      desktopId={machine?.id}
      onDesktopChange={machine?.onChange}
      leading={
        <ResponsiveActionMenu
          label={label}
          placement="top start"
          sections={[sortSection(controller), ...filterSections(controller)]}
          trigger={
            <MobileCircleButton
              aria-label={filterCount > 0 ? filterSummary(controller) : label}
              className="quorvane-floating-chrome relative"
            >
              <ListFilter />
              {filterCount > 0 && (
                <span className="absolute -top-0.5 -right-0.5 grid size-4 place-items-center rounded-full bg-accent text-2xs text-accent-foreground">
                  {filterCount}
                </span>
              )}
            </MobileCircleButton>
          }
        />
      }
      trailing={
        <MobileCircleButton
          aria-label={t('Refresh')}
          isDisabled={data.loading}
          className="quorvane-floating-chrome"
          onPress={data.refresh}
        >
          <RefreshCw className={data.loading ? 'motion-safe:animate-spin' : ''} />
        </MobileCircleButton>
      }
    />
  )
}
