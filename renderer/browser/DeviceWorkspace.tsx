import { Camera, Ellipsis, RefreshCw, Unplug } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { CenteredLoader } from '../frame/controls/CenteredLoader.tsx'
import { ConfirmDialog } from '../frame/controls/ConfirmDialog.tsx'
import { IconButton } from '../frame/controls/IconButton.tsx'
import { ContextMenu } from '../frame/controls/menu/ContextMenu.tsx'
import type { MenuPosition } from '../frame/controls/menu/contextMenuEntry.ts'
import { t } from '../frame/text/t.ts'
import {
  createDeviceWorkspace,
  type DeviceWorkspaceModel,
} from './devices/workspace/createDeviceWorkspace.ts'
import { DeviceControls } from './devices/workspace/DeviceControls.tsx'
import { DeviceList } from './devices/workspace/DeviceList.tsx'
import { DeviceStillScreen } from './devices/workspace/DeviceStillScreen.tsx'
import { DeviceToolsDialog } from './devices/workspace/DeviceToolsDialog.tsx'

const FRAME_PAUSE_MS = 750
const STARTING_POLL_MS = 2000

/** The devices of a thread's machine, and one of them to look at and to use. */
export function DeviceWorkspace({ threadId, visible = true }: { threadId: string; visible?: boolean }) {
  // Each thread's workspace is mounted anew.
  const [model] = useState(() => createDeviceWorkspace(threadId))
  useEffect(() => model.begin(), [model])
  return <Workspace threadId={threadId} model={model} visible={visible} />
}

function Workspace(props: { threadId: string; model: DeviceWorkspaceModel; visible: boolean }) {
  const { threadId, model, visible } = props
  const { inventory, session, frame, controls, inspection, isBusy, error } = useStore(model.store)
  const [hasTools, setTools] = useState(false)
  const [asksPowerOff, setAsksPowerOff] = useState(false)
  const isPressed = useRef(false)
  useStartingDevices(model, visible)
  useStillFrames(model, visible && session !== undefined, isPressed)

  const canInput = visible && !isBusy && session?.access === 'control' && session.device.input === true
  const saveScreenshot = async () => {
    await model.readFrame()
    const { frame: latest } = model.store.getState()
    if (!latest) return
    const link = document.createElement('a')
    link.href = `data:${latest.mimeType};base64,${latest.base64}`
    link.download = `device-${latest.id}.${latest.mimeType === 'image/png' ? 'png' : 'jpg'}`
    link.click()
  }

  return (
    <aside
      id={`device-workspace-${threadId}`}
      aria-label={t('Devices')}
      inert={!visible}
      className="flex size-full min-h-0 flex-col"
    >
      <header className="flex h-9 shrink-0 items-center gap-1 border-b border-border ps-3 pe-2">
        {/* Around it the panel says what this is. */}
        <h2 className="min-w-0 flex-1 truncate text-xs font-medium">{session?.device.name}</h2>
        {session ? (
          <>
            <span className="flex items-center gap-1 text-xs text-muted">
              <Camera aria-hidden className="size-3.5" />
              {session.access === 'control' ? t('In use') : t('Only looking')}
            </span>
            <SessionMenu
              canPowerOff={
                session.access === 'control' && session.device.controls?.actions.includes('powerOff') === true
              }
              hasTools={session.device.controls !== undefined}
              isBusy={isBusy}
              onTools={() => {
                setTools(true)
                if (session.access === 'control') void model.control({ type: 'read' })
              }}
              onPowerOff={() => setAsksPowerOff(true)}
            />
            <IconButton size="sm" label={t('Disconnect the device')} onPress={() => void model.release()}>
              <Unplug aria-hidden />
            </IconButton>
          </>
        ) : (
          <IconButton
            size="sm"
            label={t('Look for devices again')}
            isDisabled={isBusy}
            onPress={() => void model.refresh()}
          >
            <RefreshCw aria-hidden />
          </IconButton>
        )}
      </header>
      {error && (
        <p role="alert" className="mx-3 mt-3 rounded-lg border border-danger p-3 wrap-break-word">
          {error}
        </p>
      )}
      {session ? (
        <>
          <div className="min-h-32 flex-1 overflow-hidden bg-surface-secondary p-3">
            {frame ? (
              <DeviceStillScreen
                frame={frame}
                canInput={canInput}
                onPress={(isDown) => (isPressed.current = isDown)}
                onInput={(action) => void model.input(action)}
              />
            ) : (
              <CenteredLoader />
            )}
          </div>
          <DeviceControls
            session={session}
            isBusy={isBusy}
            canInput={canInput}
            inspection={inspection}
            onInput={model.input}
            onScreenshot={() => void saveScreenshot()}
            onInspect={() => void model.inspect()}
            onCloseInspection={model.closeInspection}
          />
        </>
      ) : inventory ? (
        <DeviceList
          {...inventory}
          isBusy={isBusy}
          onOpen={(device, access) => void model.open(device, access)}
        />
      ) : (
        !error && <CenteredLoader />
      )}
      {session && hasTools && visible && (
        <DeviceToolsDialog
          device={session.device}
          state={controls}
          disabled={isBusy || session.access !== 'control'}
          onAction={(control) => void model.control(control)}
          onClose={() => setTools(false)}
        />
      )}
      <ConfirmDialog
        isOpen={asksPowerOff && session !== undefined}
        title={t('Switch this device off?')}
        body={t('Apps that run on it are closed.')}
        confirmLabel={t('Switch off')}
        isPending={isBusy}
        onConfirm={() => void model.control({ type: 'powerOff' }).then(() => setAsksPowerOff(false))}
        onClose={() => setAsksPowerOff(false)}
      />
    </aside>
  )
}

/** Opens the device that the user chose, once it runs. */
function useStartingDevices(model: DeviceWorkspaceModel, visible: boolean): void {
  const { inventory, session, pendingOpen, isBusy } = useStore(model.store)
  const waits = inventory?.devices.some(({ state }) => state === 'starting') === true
  useEffect(() => {
    if (!visible || session || !waits) return
    const timer = setTimeout(() => void model.poll(), STARTING_POLL_MS)
    return () => clearTimeout(timer)
  }, [model, visible, session, waits, inventory])
  useEffect(() => {
    if (!visible || session || isBusy || !pendingOpen) return
    const device = inventory?.devices.find(({ id }) => id === pendingOpen.deviceId)
    if (!device) model.store.setState({ pendingOpen: undefined })
    else if (device.state === 'running') void model.open(device, pendingOpen.access)
  }, [model, visible, session, isBusy, pendingOpen, inventory])
}

function useStillFrames(
  model: DeviceWorkspaceModel,
  isWatching: boolean,
  isPressed: { readonly current: boolean },
): void {
  useEffect(() => {
    if (!isWatching) return
    let timer = 0
    let isOver = false
    const next = async () => {
      if (!isPressed.current && !document.hidden) await model.readFrame()
      if (!isOver) timer = window.setTimeout(next, FRAME_PAUSE_MS)
    }
    void next()
    return () => {
      isOver = true
      clearTimeout(timer)
    }
  }, [model, isWatching, isPressed])
}

function SessionMenu(props: {
  canPowerOff: boolean
  hasTools: boolean
  isBusy: boolean
  onTools: () => void
  onPowerOff: () => void
}) {
  const { canPowerOff, hasTools, isBusy, onTools, onPowerOff } = props
  const [position, setPosition] = useState<MenuPosition>()
  return (
    <>
      <IconButton
        size="sm"
        label={t('More actions')}
        onPress={({ target }) => {
          const { right, bottom } = target.getBoundingClientRect()
          setPosition({ x: right - 180, y: bottom + 4 })
        }}
      >
        <Ellipsis aria-hidden />
      </IconButton>
      <ContextMenu
        position={position}
        items={[
          ...(hasTools ? [{ id: 'tools', label: t('Device tools'), isDisabled: isBusy }] : []),
          ...(canPowerOff
            ? [{ id: 'powerOff', label: t('Switch off'), variant: 'danger' as const, isDisabled: isBusy }]
            : []),
        ]}
        onAction={(id) => (id === 'tools' ? onTools() : onPowerOff())}
        onClose={() => setPosition(undefined)}
      />
    </>
  )
}
