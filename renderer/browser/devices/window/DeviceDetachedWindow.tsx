import { PanelRight } from 'lucide-react'
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { mirrorLook } from './mirrorLook.ts'

type Props = {
  /** The window into which the devices are rendered. This page has opened it, and it is still empty. */
  target: Window
  title: ReactNode
  actions: ReactNode
  onDock: () => void
  children: ReactNode
}

/** Renders the device workspace in another window, and closes that window on unmount. */
export function DeviceDetachedWindow({ target, title, actions, onDock, children }: Props) {
  const content = useRef<HTMLDivElement>(null)
  const dock = useEffectEvent(onDock)
  useLayoutEffect(() => mirrorLook(target, t('Devices')), [target])
  useEffect(() => {
    const close = () => target.close()
    const leave = () => dock()
    target.addEventListener('beforeunload', leave)
    // Reloading this page would otherwise leave an empty window behind.
    addEventListener('pagehide', close)
    content.current?.focus()
    target.focus()
    return () => {
      target.removeEventListener('beforeunload', leave)
      removeEventListener('pagehide', close)
      close()
    }
  }, [target])

  return createPortal(
    <div
      ref={content}
      tabIndex={-1}
      className="flex h-dvh flex-col bg-content text-foreground outline-none"
      data-device-window=""
    >
      <header className="flex h-9 shrink-0 items-center gap-1 border-b border-border ps-3 pe-2">
        <h1 className="min-w-0 flex-1 text-sm font-medium">{title}</h1>
        {actions}
        <IconButton size="sm" label={t('Back to the panel')} onPress={onDock}>
          <PanelRight aria-hidden />
        </IconButton>
      </header>
      {children}
    </div>,
    target.document.body,
  )
}
