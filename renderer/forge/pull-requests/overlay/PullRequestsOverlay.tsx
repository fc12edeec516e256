/*
 * Lays out the pull request page and decides what is open on it. The panel store's review context
 * and the matching project record form the input of the scope hook; without a scope, the page
 * falls back to the list or to a hint about it. The scope's cache key serves as a React key and as
 * the navigation's reset key, so local state of one pull request doesn't carry over to the next.
 * The ask session is created here and reaches the panel and its buttons as a prop, and other
 * descendants through a provider.
 */
import { GitPullRequest } from 'lucide-react'
import { useClosedByBack } from '../../../frame/controls/closedByBack.ts'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { leavePage } from '../../../frame/controls/leavePage.ts'
import { t } from '../../../frame/text/t.ts'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import { useCloseOnEscape } from '../../../shell/overlays/useCloseOnEscape.ts'
import { usePageAboveKeyboard } from '../../../shell/phone/useRoomAboveKeyboard.ts'
import { PageLayout } from '../../../shell/frame/PageLayout.tsx'
import { useSidebarCollapse } from '../../../shell/frame/useSidebarCollapse.ts'
import { MobilePageHeaderActions } from '../../../shell/phone/pageSlots.tsx'
import { targetPrKey } from '../../../state/git/prKeys.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { useProject } from '../../../state/selectors/records.ts'
import { prListKey } from '../list/filterPullRequests.ts'
import { openPullRequestFromList } from '../list/openPullRequestFromList.ts'
import { PrListPanel } from '../list/PrListPanel.tsx'
import { type PrListController, usePullRequestListController } from '../list/usePullRequestListController.ts'
import { PrOverlayScopeProvider, usePrOverlayScope } from '../scope/usePrOverlayScope.ts'
import { PrAskSessionProvider } from './ask/askSession.ts'
import { PrAskFloatingButton, PrAskPanel, PrAskTopBarButton } from './ask/PrAskPanel.tsx'
import { usePrAskSession } from './ask/usePrAskSession.ts'
import { PrOverlayContentHeader } from './header/PrOverlayContentHeader.tsx'
import { PrTopBarTitle } from './header/PrTopBarTitle.tsx'
import { PrListHeaderControls, PrListSidePanel } from './PrListSidePanel.tsx'
import { DesktopPrOverlayContent, MobilePrOverlayContent } from './PrOverlayContent.tsx'
import { PrOverlayNavigationProvider } from './PrOverlayNavigation.tsx'

/** The list of pull requests beside the open one. On a phone, each has a separate page. */
export function PullRequestsOverlay({ onClose }: { onClose: () => void }) {
  const isCompact = useCompactLayout()
  // Created here and handed to the side panel, the header controls and the empty page, so that
  // these work on the same list state, whichever of them the layout shows.
  const controller = usePullRequestListController()
  const context = usePanelStore((panels) => panels.prReviewContext)
  const project = useProject(context?.projectId)
  // Both the context and its project record must be there, or nothing counts as open. A context
  // without its own `prKey` gets one from the project and the worktree path; `??` replaces only
  // null and undefined.
  const input =
    context && project
      ? { ...context, project, prKey: context.prKey ?? targetPrKey(project.id, context.worktreePath) }
      : undefined
  const scope = usePrOverlayScope(input, onClose)
  // A new key remounts the keyed header, content and conversation, and makes the navigation start
  // again at the summary tab.
  const key = scope?.cacheKey ?? ''
  const title = t('Pull requests')
  // Clearing the context makes `input` undefined on the next render, which leads back to the list
  // without closing the page.
  const backToList = () => usePanelStore.getState().setPrReviewContext(null)

  const ask = usePrAskSession(scope)
  const closeAsk = () => ask.setOpen(false)
  const close = () => leavePage(onClose)
  // Escape undoes one layer at a time: with the conversation open it closes that, and the next
  // press leaves the page.
  const escapeRef = useCloseOnEscape(ask.open ? closeAsk : close)
  // True only on a compact layout with both a pull request and its conversation open. The pull
  // request then stays mounted under `hidden`, so its state survives until the conversation
  // closes. The title, the back label and the back action below follow this flag too, and must
  // stay in step with it.
  const isCovered = isCompact && scope !== undefined && ask.open
  useClosedByBack(isCovered, closeAsk)
  // Keep the page above the phone's keyboard. The conversation about the pull request does this by itself.
  usePageAboveKeyboard(!isCovered)
  // One element for two places: the content when it covers a phone's page, `rightPanel` otherwise.
  // It is falsy without a scope or while the conversation is closed, which also keeps the right
  // panel shut.
  const askPanel = scope && ask.open && (
    <PrAskPanel key={key} prNumber={scope.prNumber} session={ask} variant={isCompact ? 'page' : 'panel'} />
  )

  // These are two component types, so crossing the compact width remounts the content even if the
  // key stays the same.
  const Content = isCompact ? MobilePrOverlayContent : DesktopPrOverlayContent
  return (
    <PrOverlayScopeProvider value={scope}>
      <PrOverlayNavigationProvider resetKey={key}>
        <PrAskSessionProvider value={ask}>
          <PageLayout
            mobileNavigation
            title={title}
            compactTitle={
              isCovered
                ? t('Ask about #{number}', { number: String(scope.prNumber) })
                : scope
                  ? `#${scope.prNumber}`
                  : title
            }
            compactBackLabel={isCovered ? t('Back') : scope ? t('Back to the list') : t('Close')}
            onCompactBack={isCovered ? closeAsk : scope ? backToList : onClose}
            sidebarHeaderChildren={
              !isCompact && <PrListHeaderControls controller={controller} onRefresh={scope?.reload} />
            }
            compactHeaderChildren={scope && !isCovered && <PrTopBarTitle key={key} />}
            contentHeaderChildren={scope && <PrOverlayContentHeader key={key} />}
            sidebar={
              isCompact ? null : (
                <PrListSidePanel
                  controller={controller}
                  selectedKey={scope && prListKey(scope.source, scope.projectId, scope.prNumber)}
                  onClose={close}
                />
              )
            }
            content={
              <div ref={escapeRef} className="h-full min-h-0">
                {scope ? (
                  <>
                    <div hidden={isCovered} className="relative h-full">
                      <Content key={key} />
                      {!isCompact && <PrAskFloatingButton session={ask} />}
                    </div>
                    {isCovered && (
                      <>
                        {askPanel}
                        <MobilePageHeaderActions>
                          <PrAskTopBarButton session={ask} />
                        </MobilePageHeaderActions>
                      </>
                    )}
                  </>
                ) : (
                  <NothingOpen controller={controller} />
                )}
              </div>
            }
            rightPanel={isCompact ? undefined : askPanel}
            rightPanelOpen={!isCompact && Boolean(askPanel)}
            rightPanelPlacement="right"
            rightPanelResizeLabel={t('Resize the conversation')}
            onRequestClosePanels={closeAsk}
          />
        </PrAskSessionProvider>
      </PrOverlayNavigationProvider>
    </PrOverlayScopeProvider>
  )
}

/**
 * Shown while no pull request is open. Refers to the list on the left, or shows the list itself if there is
 * no room for it there.
 */
function NothingOpen({ controller }: { controller: PrListController }) {
  const isCompact = useCompactLayout()
  const { isCollapsed } = useSidebarCollapse()
  // A collapsed sidebar hides the list, so the list moves into the content here. Its heading and
  // controls come along only on a wide layout, as the compact page already shows the title in its
  // own header.
  if (isCompact || isCollapsed)
    return (
      <div className="mx-auto flex h-full max-w-3xl flex-col">
        {!isCompact && (
          <header className="flex h-toolbar shrink-0 items-center gap-1 ps-4 pe-2">
            <h2 className="min-w-0 flex-1 truncate text-sm font-medium">{t('Pull requests')}</h2>
            <PrListHeaderControls controller={controller} />
          </header>
        )}
        <div className="min-h-0 flex-1">
          <PrListPanel controller={controller} onOpen={openPullRequestFromList} />
        </div>
      </div>
    )
  return (
    <EmptyState
      icon={GitPullRequest}
      title={t('No pull request is open')}
      description={t('Choose one on the left to read, discuss and merge it.')}
    />
  )
}
