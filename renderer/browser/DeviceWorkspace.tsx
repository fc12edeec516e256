import {
  type ReactNode,
  type RefCallback,
  useCallback,
  useEffect,
  useState,
  useSyncExternalStore,
} from 'react'
import { createPortal } from 'react-dom'
import { UNSAFE_PortalProvider } from 'react-aria/PortalProvider'
import { useStore } from 'zustand'
import type { DeviceSession } from '../contracts/records/hosts/device.ts'
import { t } from '../frame/text/t.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'
import { useDeviceHostKey } from './devices/useDeviceHostKey.ts'
import { useDevicePreviewSession } from './devices/live/useDevicePreviewSession.ts'
import { DeviceDetachedWindow } from './devices/window/DeviceDetachedWindow.tsx'
import { useDeviceWindow } from './devices/window/useDeviceWindow.ts'
import { createDeviceWorkspace } from './devices/workspace/createDeviceWorkspace.ts'
import { DeviceTitle, DeviceWorkspaceActions } from './devices/workspace/DeviceHeader.tsx'
import { DeviceWorkspaceBody } from './devices/workspace/DeviceWorkspaceBody.tsx'
import type { LiveView } from './devices/workspace/liveView.ts'

type Props = {
  threadId: string
  visible?: boolean
  /**
   * Elements in the panel's header in which to render the title and actions. Without them, the workspace
   * renders its own header.
   */
  titleTarget?: Element | null
  actionsTarget?: Element | null
}

/** Lists the devices on a thread's machine, and shows the selected one for viewing or control. */
export function DeviceWorkspace(props: Props) {
  // Remount when the devices are on another host, because the sessions with them exist only on the previous
  // one.
  return <WorkspaceOfHost key={useDeviceHostKey(props.threadId)} {...props} />
}

function WorkspaceOfHost({ threadId, visible: isPanelShown = true, titleTarget, actionsTarget }: Props) {
  const [model] = useState(() => createDeviceWorkspace(threadId))
  useEffect(() => {
    const adopted = usePanelStore.getState().consumePendingAdoptedDeviceSession(threadId)
    return model.begin((adopted as DeviceSession | null) ?? undefined)
  }, [model, threadId])

  const { target, popOutDeviceWorkspace, dockDeviceWorkspace } = useDeviceWindow(threadId, isPanelShown, () =>
    model.store.setState({ error: t('The browser blocked the new window. Allow pop-ups for this page.') }),
  )
  const visible = isPanelShown || target !== null
  const isWatched = !useIsHidden(target?.document ?? document)

  const { session, hasLivePreview, usesSnapshots } = useStore(model.store)
  const isActive = visible && isWatched && hasLivePreview && !usesSnapshots
  const preview = useDevicePreviewSession(threadId, session, isActive, (error, sessionId) => {
    if (model.store.getState().session?.id === sessionId) model.report(error)
  })
  const live: LiveView = { ...preview, isActive }

  // The workspace can move between this window and a separate one. This element moves with it, so that the
  // device's live picture isn't interrupted.
  const [place] = useState(() =>
    Object.assign(document.createElement('div'), { className: 'min-h-0 flex-1' }),
  )
  const holdPlace = useCallback<RefCallback<HTMLDivElement>>((slot) => slot?.append(place), [place])

  const title = <DeviceTitle model={model} live={live} />
  const actions = (
    <DeviceWorkspaceActions model={model} live={live} onPopOut={target ? undefined : popOutDeviceWorkspace} />
  )
  const slot = <div ref={holdPlace} className="flex min-h-0 flex-1 flex-col" />
  return (
    // Open menus and dialogs in the window that shows the workspace.
    <UNSAFE_PortalProvider getContainer={target ? () => target.document.body : null}>
      {target ? (
        <DeviceDetachedWindow target={target} title={title} actions={actions} onDock={dockDeviceWorkspace}>
          {slot}
        </DeviceDetachedWindow>
      ) : (
        <div
          id={`panel-devices-${threadId}`}
          tabIndex={-1}
          className="flex size-full min-h-0 flex-col outline-none"
        >
          {titleTarget && actionsTarget ? (
            <>
              {isPanelShown && createPortal(title, titleTarget)}
              {isPanelShown && createPortal(actions, actionsTarget)}
            </>
          ) : (
            <OwnHeader title={title} actions={actions} />
          )}
          {slot}
        </div>
      )}
      {createPortal(
        <DeviceWorkspaceBody
          threadId={threadId}
          model={model}
          live={live}
          visible={visible}
          isWatched={isWatched}
        />,
        place,
      )}
    </UNSAFE_PortalProvider>
  )
}

const OwnHeader = ({ title, actions }: { title: ReactNode; actions: ReactNode }) => (
  <header className="flex h-9 shrink-0 items-center gap-1 border-b border-border ps-3 pe-2">
    <div className="min-w-0 flex-1 text-xs font-medium">{title}</div>
    {actions}
  </header>
)

function useIsHidden(page: Document): boolean {
  const subscribe = useCallback(
    (listener: () => void) => {
      page.addEventListener('visibilitychange', listener)
      return () => page.removeEventListener('visibilitychange', listener)
    },
    [page],
  )
  return useSyncExternalStore(subscribe, () => page.hidden)
}
