/*
 * Turns the state of several stores into dialogs above the current screen. The fork and move
 * dialogs exist only while their store names a source thread, whereas the other deferred dialogs
 * stay mounted after their first opening and get no props here. On mount, a form with saved input
 * is opened again through the panel store. `LoadingDialog` stands in for a dialog whose code is
 * still loading.
 */
import { Suspense, useEffect } from 'react'
import {
  DeferredAddRemoteFolderModal,
  DeferredAskedFolderPicker,
  DeferredCloneProjectModal,
  DeferredCreateProjectModal,
  DeferredLoginTerminalOverlay,
  DeferredMoveThreadDialog,
  DeferredThreadForkDialog,
} from '../deferred/deferredFeatures.ts'
import { useClosedByBack } from '../../frame/controls/closedByBack.ts'
import { useAskedFolder } from '../../projects/create/pickFolder.ts'
import { typedClone, typedNewProject } from '../../projects/dialogs/typedProject.ts'
import { useHasBeenTrue } from '../../frame/util/useHasBeenTrue.ts'
import { ThreadDeleteDialogs } from '../../sidebar/dialogs/ThreadDeleteDialogs.tsx'
import { UsageLoginConfirmationDialog } from '../../usage/signIn/UsageLoginConfirmationDialog.tsx'
import { PullFromSourceStashDialog } from '../../sidebar/gitActions/PullFromSourceStashDialog.tsx'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useThreadForkStore } from '../../threads/actions/useThreadForkStore.ts'
import { useThreadTransferStore } from '../../threads/actions/useThreadTransferStore.ts'
import { useLoginTerminalStore } from '../../terminal/sign-in/useLoginTerminalStore.ts'

/**
 * The dialogs that can open over any screen. The larger ones are mounted only on first use, because their
 * code is loaded separately.
 */
export function WindowDialogs() {
  const { sourceThreadId: forkedId, throughItemId } = useThreadForkStore()
  const movedId = useThreadTransferStore((state) => state.sourceThreadId)
  // Stays true after the first opening. Closing the dialog therefore doesn't unmount it, and the
  // dialog must itself follow its store to know whether it is open.
  const hasCreate = useHasBeenTrue(usePanelStore((state) => state.createProjectModalOpen))
  const hasLoginTerminal = useHasBeenTrue(useLoginTerminalStore((state) => state.active !== null))
  const hasClone = useHasBeenTrue(usePanelStore((state) => state.cloneProjectModalOpen))
  const hasFolderPicker = useHasBeenTrue(
    usePanelStore((state) => state.remoteFolderPickerConnectionKey !== null),
  )
  const asksForFolder = useHasBeenTrue(useAskedFolder((state) => state.asked !== null))
  // Reopens a form that was open when the browser discarded the page.
  useEffect(() => {
    // Only one form is reopened. If both have saved input, the clone form wins.
    const { openCloneProjectModal, openCreateProjectModal } = usePanelStore.getState()
    if (typedClone.read()) openCloneProjectModal()
    else if (typedNewProject.read()) openCreateProjectModal()
  }, [])
  // Each deferred dialog has its own `Suspense`, so loading one doesn't hide another that is
  // already open. The key of the fork dialog includes the item: forking thread `a` without an item
  // gives `a:latest`, and choosing an item in the same thread mounts a new dialog.
  return (
    <>
      <Suspense fallback={<LoadingDialog />}>
        {forkedId && (
          <DeferredThreadForkDialog
            key={`${forkedId}:${throughItemId ?? 'latest'}`}
            sourceThreadId={forkedId}
            throughItemId={throughItemId}
          />
        )}
      </Suspense>
      <Suspense fallback={<LoadingDialog />}>
        {movedId && <DeferredMoveThreadDialog key={movedId} sourceThreadId={movedId} />}
      </Suspense>
      <Suspense fallback={<LoadingDialog />}>{hasCreate && <DeferredCreateProjectModal />}</Suspense>
      <Suspense fallback={<LoadingDialog />}>{hasLoginTerminal && <DeferredLoginTerminalOverlay />}</Suspense>
      <Suspense fallback={<LoadingDialog />}>{hasClone && <DeferredCloneProjectModal />}</Suspense>
      <Suspense fallback={<LoadingDialog />}>{hasFolderPicker && <DeferredAddRemoteFolderModal />}</Suspense>
      <Suspense fallback={<LoadingDialog />}>{asksForFolder && <DeferredAskedFolderPicker />}</Suspense>
      <PullFromSourceStashDialog />
      <ThreadDeleteDialogs />
      <UsageLoginConfirmationDialog />
    </>
  )
}

/** Counts as an open dialog, so that nothing else opens over the page before the dialog's code has loaded. */
function LoadingDialog() {
  // Registered for as long as the fallback is mounted. The handler does nothing, so Back doesn't
  // cancel the loading.
  useClosedByBack(true, () => undefined)
  return null
}
