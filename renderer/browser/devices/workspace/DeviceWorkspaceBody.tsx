/*
 * Lays out the device panel of one thread from the model's store: screen and controls while there
 * is a session, otherwise the device list, or a loader while there is neither a list nor an error.
 * Hooks next to the layout handle polling, a pending open and focus. User actions go to the model,
 * and their results come back through the store.
 */
import { useRef } from 'react'
import { useStore } from 'zustand'
import { CenteredLoader } from '../../../frame/controls/CenteredLoader.tsx'
import { ConfirmDialog } from '../../../frame/controls/ConfirmDialog.tsx'
import { t } from '../../../frame/text/t.ts'
import { useReadOnlyReason } from '../../../projects/machines/useHostRight.ts'
import { useThread } from '../../../state/selectors/records.ts'
import type { DeviceWorkspaceModel } from './createDeviceWorkspace.ts'
import { DeviceControls } from './DeviceControls.tsx'
import { DeviceList } from './DeviceList.tsx'
import { DeviceScreen } from './DeviceScreen.tsx'
import { DeviceToolsDialog } from './DeviceToolsDialog.tsx'
import type { LiveView } from './liveView.ts'
import { useDevicePolls, usePendingOpen } from './useDevicePolls.ts'
import { useKeptFocus } from './useKeptFocus.ts'

type Props = {
  threadId: string
  model: DeviceWorkspaceModel
  live: LiveView
  /**
   * While false, the panel stays mounted but inert, and both dialogs are hidden. Their flags stay
   * in the store, so a dialog can reappear together with the panel.
   */
  visible: boolean
  /** Whether the window that contains the workspace is visible. */
  isWatched: boolean
}

export function DeviceWorkspaceBody({ threadId, model, live, visible, isWatched }: Props) {
  const state = useStore(model.store)
  const { inventory, session, controls, isBusy, isTilted, error, hasTools, asksPowerOff } = state
  // A defined reason makes the device list behave as if it were busy, and is also passed on to it.
  const readOnlyReason = useReadOnlyReason(useThread(threadId)?.remoteServerId)
  // Shared between the still picture, which sets it during a press, and the polls. As a ref, it
  // changes without rendering the panel again.
  const isPressedRef = useRef(false)
  const region = useRef<HTMLElement>(null)
  useKeptFocus(region, model)
  const sight = { visible, isWatched, isLive: live.isActive }
  useDevicePolls(model, sight, isPressedRef)
  usePendingOpen(model, sight)

  // Excludes a busy workspace, because a new operation replaces the running one and its result
  // would be ignored. A session opened with any access other than `control` can be watched but not
  // changed.
  const canControl = visible && !isBusy && session?.access === 'control'
  // Stricter than `canControl`: the picture must not be tilted, and the device must accept input.
  // The tools dialog depends on `canControl` alone, so its settings remain usable while the
  // picture is tilted.
  const canInput = canControl && !isTilted && session.device.input === true
  return (
    <aside
      ref={region}
      id={`device-workspace-${threadId}`}
      aria-label={t('Devices')}
      inert={!visible}
      className="flex size-full min-h-0 flex-col"
    >
      {error && (
        <p role="alert" className="mx-3 mt-3 shrink-0 rounded-lg border border-danger p-3 wrap-break-word">
          {error}
        </p>
      )}
      {session ? (
        <>
          <div className="min-h-32 flex-1 overflow-hidden border-b border-border bg-surface-secondary p-3">
            <DeviceScreen model={model} live={live} canInput={canInput} isPressedRef={isPressedRef} />
          </div>
          <DeviceControls model={model} live={live} visible={visible} canInput={canInput} />
        </>
      ) : inventory ? (
        <DeviceList
          {...inventory}
          isBusy={isBusy || readOnlyReason !== undefined}
          readOnlyReason={readOnlyReason}
          model={model}
        />
      ) : (
        !error && <CenteredLoader />
      )}
      {session && hasTools && visible && (
        <DeviceToolsDialog
          device={session.device}
          state={controls}
          disabled={!canControl}
          onAction={(control) => void model.control(control, live.isActive)}
          onClose={() => model.store.setState({ hasTools: false })}
        />
      )}
      <ConfirmDialog
        isOpen={asksPowerOff && visible}
        title={t('Switch this device off?')}
        body={t('Apps running on it will be closed.')}
        confirmLabel={t('Switch off')}
        isPending={isBusy}
        onConfirm={() => void model.control({ type: 'powerOff' }, live.isActive)}
        onClose={() => model.store.setState({ asksPowerOff: false })}
      />
    </aside>
  )
}
