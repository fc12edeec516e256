import { GitPullRequest } from 'lucide-react'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { t } from '../../../frame/text/t.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { useCloseOnEscape } from '../../../settings/overlay/useCloseOnEscape.ts'
import { PageLayout } from '../../../shell/frame/PageLayout.tsx'
import { targetPrKey } from '../../../state/git/prKeys.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { useProject } from '../../../state/selectors/records.ts'
import { prListKey } from '../list/filterPullRequests.ts'
import { openPullRequestFromList } from '../list/openPullRequestFromList.ts'
import { PrListPanel } from '../list/PrListPanel.tsx'
import { usePullRequestListController } from '../list/usePullRequestListController.ts'
import { PrOverlayScopeProvider, usePrOverlayScope } from '../scope/usePrOverlayScope.ts'
import { PrOverlayContentHeader } from './header/PrOverlayContentHeader.tsx'
import { PrTopBarTitle } from './header/PrTopBarTitle.tsx'
import { PrListHeaderControls, PrListSidePanel } from './PrListSidePanel.tsx'
import { DesktopPrOverlayContent, MobilePrOverlayContent } from './PrOverlayContent.tsx'
import { PrOverlayNavigationProvider } from './PrOverlayNavigation.tsx'

/** The pull requests of all projects beside the one that is open; on a phone one after the other. */
export function PullRequestsOverlay({ onClose }: { onClose: () => void }) {
  const isCompact = useCompactLayout()
  const controller = usePullRequestListController()
  const context = usePanelStore((panels) => panels.prReviewContext)
  const project = useProject(context?.projectId)
  const input =
    context && project
      ? { ...context, project, prKey: context.prKey ?? targetPrKey(project.id, context.worktreePath) }
      : undefined
  const scope = usePrOverlayScope(input, onClose)
  const escapeRef = useCloseOnEscape(onClose)
  const key = scope?.cacheKey ?? ''
  const title = t('Pull requests')
  const backToList = () => usePanelStore.getState().setPrReviewContext(null)

  const Content = isCompact ? MobilePrOverlayContent : DesktopPrOverlayContent
  return (
    <PrOverlayScopeProvider value={scope}>
      <PrOverlayNavigationProvider resetKey={key}>
        <PageLayout
          mobileNavigation
          title={title}
          compactTitle={scope ? `#${scope.prNumber}` : title}
          compactBackLabel={scope ? t('Back to the list') : t('Close')}
          onCompactBack={scope ? backToList : onClose}
          sidebarHeaderChildren={!isCompact && <PrListHeaderControls controller={controller} />}
          compactHeaderChildren={scope && <PrTopBarTitle key={key} />}
          contentHeaderChildren={scope && <PrOverlayContentHeader key={key} />}
          sidebar={
            isCompact ? null : (
              <PrListSidePanel
                controller={controller}
                selectedKey={scope && prListKey(scope.source, scope.projectId, scope.prNumber)}
                onClose={onClose}
              />
            )
          }
          content={
            <div ref={escapeRef} className="h-full min-h-0">
              {scope ? (
                <Content key={key} />
              ) : isCompact ? (
                <PrListPanel controller={controller} onOpen={openPullRequestFromList} />
              ) : (
                <EmptyState
                  icon={GitPullRequest}
                  title={t('No pull request is open')}
                  description={t('Choose one on the left to read, discuss and merge it.')}
                />
              )}
            </div>
          }
        />
      </PrOverlayNavigationProvider>
    </PrOverlayScopeProvider>
  )
}
