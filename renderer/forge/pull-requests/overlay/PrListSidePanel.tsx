/*
 * Shows the pull request list beside an open pull request, as a full panel or as a narrow rail of
 * icons, and provides the buttons that sort and reload it. Panel and rail work from the same
 * controller, so the chosen filters and sort order carry over when the sidebar collapses. Both
 * also open an entry through the same function.
 */
import { ArrowDownWideNarrow, GitPullRequest, RefreshCw } from 'lucide-react'
import { Fragment } from 'react'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { SettingsNavFooter } from '../../../settings/overlay/SettingsNavFooter.tsx'
import { useSidebarCollapse } from '../../../shell/frame/useSidebarCollapse.ts'
import { FooterButton } from '../../../sidebar/footer/FooterButton.tsx'
import { filterAndSortPullRequests, groupPullRequests, prListEntryKey } from '../list/filterPullRequests.ts'
import { PrListSortMenu } from '../list/listMenus.tsx'
import { openPullRequestFromList } from '../list/openPullRequestFromList.ts'
import { PR_GROUPS, PrListPanel } from '../list/PrListPanel.tsx'
import type { PrListController } from '../list/usePullRequestListController.ts'
import { PrStateIcon } from '../parts/PrIcons.tsx'

type Props = { controller: PrListController; selectedKey: string | undefined; onClose: () => void }

/** The list beside the open pull request. When collapsed, it is a rail with one icon per pull request. */
export function PrListSidePanel({ controller, selectedKey, onClose }: Props) {
  const { isCollapsed, closingOverlay } = useSidebarCollapse()
  // While the overlay is closing, the full panel is shown even if the sidebar is collapsed.
  const isRail = isCollapsed && !closingOverlay
  return (
    <div className={`flex h-full min-h-0 flex-col ${isRail ? 'items-center' : ''}`}>
      <div className="relative min-h-0 w-full flex-1">
        {/* Stays mounted when collapsed, to keep the search and the collapsed groups. */}
        <div
          inert={isRail}
          className={`absolute inset-0 transition-opacity ${isRail ? 'invisible opacity-0' : 'min-w-60 delay-100 duration-150'}`}
        >
          <PrListPanel controller={controller} selectedKey={selectedKey} onOpen={openPullRequestFromList} />
        </div>
        {/* While no pull request is open, the page shows the whole list, so the narrow one isn't needed. */}
        {isRail && selectedKey && <PrListRail controller={controller} selectedKey={selectedKey} />}
      </div>
      <SettingsNavFooter onClose={onClose} />
    </div>
  )
}

/**
 * If the filters leave no entries, the rail shows a single placeholder button that does nothing
 * when pressed.
 */
function PrListRail({ controller, selectedKey }: Omit<Props, 'onClose'>) {
  const { data, filters, sort } = controller
  const { entries, accountKey } = data
  // The controller holds the filters and the sort order but no search text, so the rail doesn't
  // follow what is typed into the panel's search field.
  const groups = groupPullRequests(
    filterAndSortPullRequests(entries, { query: '', filters, sort, accountKey }),
  )
  // Dropping empty groups first keeps the separators right, since one is drawn before each group
  // but the first. Group sizes of 2, 0 and 1 leave two groups with one separator between them.
  const filled = PR_GROUPS.filter((id) => groups[id].length > 0)
  return (
    <nav
      aria-label={t('Pull requests')}
      className="absolute inset-0 flex flex-col items-center gap-px overflow-y-auto pt-2"
    >
      {filled.map((id, index) => (
        <Fragment key={id}>
          {index > 0 && <div aria-hidden className="my-1 h-px w-5 shrink-0 bg-separator" />}
          {groups[id].map((entry) => {
            const { pr } = entry.summary
            // Serves as the React key and also marks the open pull request, so `selectedKey` must
            // be built in the same way as `prListEntryKey` does it.
            const key = prListEntryKey(entry)
            return (
              <FooterButton
                key={key}
                form="right"
                icon={<PrStateIcon entry={pr} />}
                label={`#${pr.number} ${pr.title}`}
                isActive={key === selectedKey}
                onPress={() => openPullRequestFromList(entry)}
              />
            )
          })}
        </Fragment>
      ))}
      {filled.length === 0 && (
        <FooterButton
          form="right"
          isActive
          icon={<GitPullRequest />}
          label={t('Pull requests')}
          onPress={() => undefined}
        />
      )}
    </nav>
  )
}

type HeaderProps = {
  controller: PrListController
  /** Reloads the open pull request. */
  onRefresh?: (() => void) | undefined
}

/**
 * The button is disabled and its icon spins only while the list loads. Reloading the open pull
 * request has no influence on either.
 */
export function PrListHeaderControls({ controller, onRefresh }: HeaderProps) {
  const { loading } = controller.data
  // Starts both reloads without waiting for the first. Without `onRefresh`, only the list is
  // reloaded.
  function refresh(): void {
    controller.data.refresh()
    onRefresh?.()
  }
  return (
    <>
      <PrListSortMenu
        controller={controller}
        trigger={
          <IconButton label={t('Sort by')} tooltip={false}>
            <ArrowDownWideNarrow />
          </IconButton>
        }
      />
      <IconButton label={t('Refresh')} tooltipDelay={150} isDisabled={loading} onPress={refresh}>
        <RefreshCw className={loading ? 'motion-safe:animate-spin' : ''} />
      </IconButton>
    </>
  )
}
