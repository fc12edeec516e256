import { DeferredThreadPaneContainer } from '../deferred/deferredFeatures.ts'
import { X } from 'lucide-react'
import { Activity, type ReactNode, useCallback, useMemo } from 'react'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'
import { getDraftPaneProjectId } from '../../state/drafts/draftPaneId.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { type PaneAlign, paneAlignIn } from '../../state/view/paneAlign.ts'
import { findPaneSlotId, listLayoutPaneIds, type PaneLayout } from '../../state/view/paneLayout.ts'
import { resolvePaneLayout } from '../../state/view/rowLayout.ts'
import type { ThreadView } from '../../state/view/workspaceView.ts'
import { HoldChildrenWhileHidden } from '../chrome/PanelActivity.tsx'
import { MAC_TRAFFIC_LIGHT_PAD_CLASS, titleBarHeight } from '../chrome/titleBar.ts'
import { closePaneCommand } from './closePaneCommand.ts'
import { DraftPane } from './DraftPane.tsx'
import { DroppedRuntimeInterestsBanner } from './DroppedRuntimeInterestsBanner.tsx'
import { groupLabel } from './groupLabel.ts'
import { PaneFocus } from './PaneFocus.tsx'
import { PaneLayoutView } from './PaneLayoutView.tsx'
import { ThreadWindowPlaceholderPane } from './ThreadWindowPlaceholderPane.tsx'
import { usePanesPutAside } from './usePanesPutAside.ts'

/**
 * How many hidden conversations stay mounted, so that the user can return to them at once. Each one needs
 * memory for its visible rows and some around them.
 */
const MOST_ASIDE = 2

/** The panes of a thread view. A phone shows only the focused one. */
export function PaneArea({ view }: { view: ThreadView }) {
  const isCompact = useCompactLayout()
  const onlyPaneId = useAppStore((state) => (isCompact ? selectFocusedPaneId(state) : null))
  const fullLayout = useMemo(() => resolvePaneLayout(view)!, [view])
  const layout: PaneLayout = onlyPaneId === null ? fullLayout : { kind: 'leaf', paneId: onlyPaneId }
  const shownIds = listLayoutPaneIds(layout)
  // The keys are selected as one string, because a new array would cause a second render whenever the panes
  // change.
  const domKeys = useAppStore(({ threads }) =>
    view.panes
      .map((paneId) =>
        paneDomKey(
          paneId,
          findPaneSlotId(fullLayout, paneId),
          threadsById(threads).get(paneId)?.presentationMode,
        ),
      )
      .join('\n'),
  ).split('\n')
  // Two panes can't have the same React key. So a hidden conversation is unmounted if a visible pane now uses
  // its key.
  const asideIds = usePanesPutAside(view.panes, isCompact ? 0 : MOST_ASIDE).filter(
    (paneId) => !domKeys.includes(paneDomKey(paneId, undefined, 'gui')),
  )
  const panes = [...view.panes, ...asideIds].map((paneId, index) => ({
    paneId,
    domKey: domKeys[index] ?? paneDomKey(paneId, undefined, 'gui'),
    isResting: index >= view.panes.length,
    content: (
      <RestingPane isResting={index >= view.panes.length}>
        <Pane
          paneId={paneId}
          hidden={!shownIds.includes(paneId)}
          paneCount={shownIds.length}
          paneAlign={paneAlignIn(layout, paneId)}
          headerNeedsTrafficLightPad={paneId === shownIds[0] && !view.activeGroupId}
        />
      </RestingPane>
    ),
  }))
  return (
    <div className="flex h-full flex-col">
      {view.activeGroupId && <GroupHeader groupId={view.activeGroupId} />}
      <DroppedRuntimeInterestsBanner />
      <PaneLayoutView layout={layout} panes={panes} />
    </div>
  )
}

/**
 * Keeps a hidden pane mounted, but ends its effects. Its content is frozen, so that nothing changes when the
 * pane is shown again.
 */
function RestingPane({ isResting, children }: { isResting: boolean; children: ReactNode }) {
  return (
    <Activity mode={isResting ? 'hidden' : 'visible'}>
      <HoldChildrenWhileHidden visible={!isResting}>{children}</HoldChildrenWhileHidden>
    </Activity>
  )
}

/**
 * Returns the React key of a pane. A conversation's key is that of its place in the layout, which it keeps
 * when it is moved. A terminal's key is the id of its thread.
 */
function paneDomKey(paneId: string, paneSlotId: string | undefined, presentationMode: string | undefined) {
  return presentationMode === 'gui' ? `pane-slot:${paneSlotId ?? paneId}` : paneId
}

export interface PanePlace {
  paneCount: number
  paneAlign: PaneAlign
  headerNeedsTrafficLightPad: boolean
}

const Pane = memo(function Pane({
  paneId,
  hidden,
  ...place
}: PanePlace & { paneId: string; hidden: boolean }) {
  const draftProjectId = getDraftPaneProjectId(paneId)
  const hasOwnWindow = useThreadWindowsStore(({ ownWindowThreadIds }) => ownWindowThreadIds.has(paneId))
  const close = useCallback(() => closePaneCommand(paneId), [paneId])
  return (
    <PaneFocus paneId={paneId}>
      {draftProjectId !== null ? (
        <DraftPane paneId={paneId} projectId={draftProjectId} onClose={close} {...place} />
      ) : hasOwnWindow ? (
        <ThreadWindowPlaceholderPane threadId={paneId} onClose={close} />
      ) : (
        <DeferredThreadPaneContainer
          canContinueInProvider
          threadId={paneId}
          hidden={hidden}
          onClose={close}
          {...place}
        />
      )}
    </PaneFocus>
  )
})

function GroupHeader({ groupId }: { groupId: string }) {
  const label = useAppStore(({ threads }) => groupLabel(threads, groupId))
  return (
    <div
      className={`quorvane-window-drag flex shrink-0 items-center gap-2 border-b border-border pr-2 pl-3 ${MAC_TRAFFIC_LIGHT_PAD_CLASS}`}
      style={{ height: titleBarHeight() }}
    >
      <h1 className="min-w-0 flex-1 truncate text-xs font-medium text-muted">{label ?? t('Group')}</h1>
      <IconButton size="sm" label={t('Close group')} onPress={() => useAppStore.getState().closeGroupView()}>
        <X />
      </IconButton>
    </div>
  )
}
