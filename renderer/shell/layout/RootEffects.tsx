/*
 * Runs the main window's background work and renders nothing. Some effects start with the
 * component, some wait for the stored state, and others also wait for the runtime snapshots.
 * Layout width switches a few of them as well.
 */
import { useEffect } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { notifyLostActions } from '../../git/actions/whileWriting.ts'
import { useGitRefresh } from '../../state/git/refresh/useGitRefresh.ts'
import { useCoarseInput, useCompactLayout } from '../../runtime/values/viewport.ts'
import { useReviewThreadLock, useRightPanelThreadLock } from '../../state/panels/followFocusedThread.ts'
import { adoptOrphanedTabs } from '../../terminal/shell/adoptOrphanedTabs.ts'
import { useUnfinishedRun } from '../../terminal/sign-in/unfinishedRun.ts'
import { useDeviceSessionAdoption } from '../effects/useDeviceSessionAdoption.ts'
import { usePresentationCrashContext } from '../effects/usePresentationCrashContext.ts'
import { useProjectAgentPrewarm } from '../effects/useProjectAgentPrewarm.ts'
import { useRootThreadEffects } from '../effects/useRootThreadEffects.ts'
import { useVisibleProjectPanelCleanup } from '../effects/useVisibleProjectPanelCleanup.ts'
import { useKeybindingDispatcher } from '../keys/useKeybindingDispatcher.ts'
import { focusReturningComposer } from '../overlays/focusOpenComposer.ts'
import { useMobilePageHistory } from '../phone/pageHistory.ts'
import { useRoomAboveKeyboard } from '../phone/useRoomAboveKeyboard.ts'
import { useStartupAgentStatuses } from './useStartupAgentStatuses.ts'

export type Readiness = { storeHydrated: boolean; runtimeSnapshotsReady: boolean }

/**
 * Effects of the main window that don't belong to a single screen. They have a separate component, so that
 * changes of their state don't render the whole window.
 */
export function RootEffects({ storeHydrated, runtimeSnapshotsReady }: Readiness) {
  const isCompact = useCompactLayout()
  // Work that needs both sources waits for this flag. If the store is hydrated but the snapshots
  // are not ready, the Git refresh already receives true, while orphaned tabs are not adopted yet.
  const isReady = storeHydrated && runtimeSnapshotsReady
  useMobilePageHistory(isCompact, useCoarseInput())
  useRoomAboveKeyboard()
  useRootThreadEffects(isReady)
  useProjectAgentPrewarm(isReady)
  // The arrow function passes the result on to React as the effect's cleanup, so
  // `adoptOrphanedTabs` must return a function or nothing.
  useEffect(() => (isReady ? adoptOrphanedTabs() : undefined), [isReady])
  useEffect(notifyLostActions, [])
  useEffect(() => {
    // The store is read once, without subscribing, so a run that begins later doesn't trigger a
    // resume. The module is imported only if there is a run to resume, and a failure of either
    // step is ignored.
    if (!isReady || !useUnfinishedRun.getState().run) return
    ignoreFailure(import('../../agents/runs/startTerminalRun.ts').then((runs) => runs.resumeTerminalRun()))
  }, [isReady])
  useEffect(() => (isReady ? focusReturningComposer() : undefined), [isReady])
  useKeybindingDispatcher()
  useRightPanelThreadLock()
  useReviewThreadLock()
  useVisibleProjectPanelCleanup()
  useDeviceSessionAdoption(!isCompact)
  usePresentationCrashContext()
  useStartupAgentStatuses(storeHydrated)
  useGitRefresh(storeHydrated)
  return null
}
