import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { type Ref, Suspense, useEffect, useImperativeHandle, useRef } from 'react'
import type { ThreadStatus } from '../../contracts/records/threads/thread.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { hasDesktopPreload } from '../../runtime/hostObjects.ts'
import type { TerminalSize } from '../../contracts/wire/terminalWatch.ts'
import type { TerminalHandle } from './paneProps.ts'

const TerminalSurface = createDeferredComponent(
  async () => (await import('../../terminal/surface/TerminalSurface.tsx')).TerminalSurface,
)

type Props = {
  ref?: Ref<TerminalHandle>
  threadId: string
  status: ThreadStatus
  hidden?: boolean | undefined
  onTerminalResize?: (size: TerminalSize) => void
}

/**
 * A terminal with the agent's own interface. For threads that were shown recently, it stays mounted but
 * hidden.
 */
export function ThreadTerminalHost({ ref, threadId, status, hidden, onTerminalResize }: Props) {
  const surface = useRef<TerminalHandle>(null)
  const fontSize = useSharedSettingsStore((settings) => settings.agentTerminalFontSize)
  useImperativeHandle(ref, () => ({ focus: () => surface.current?.focus() }), [])

  const lastStatus = useRef(status)
  useEffect(() => {
    const asksNow = status !== lastStatus.current && (status === 'needs_reply' || status === 'needs_approval')
    lastStatus.current = status
    if (asksNow && !isTyping()) surface.current?.focus()
  }, [status])

  // Cover the terminal only during the launch, because the output of a program that has ended, such as its
  // error, must stay readable.
  const isCovered = status === 'launching'
  return (
    <Suspense fallback={<CenteredLoader />}>
      <div className={`size-full transition-opacity duration-300 ${isCovered ? 'opacity-0' : ''}`}>
        <TerminalSurface
          ref={(handle) => void (surface.current = handle)}
          terminalId={threadId}
          // Don't reconnect after an error, because the host may have restarted and have nothing to reconnect
          // to.
          enabled={status !== 'inactive' && status !== 'error'}
          visible={!hidden}
          baseFontSize={fontSize}
          openLinksInNativeBrowser={hasDesktopPreload()}
          onTerminalResize={onTerminalResize}
        />
      </div>
    </Suspense>
  )
}

/**
 * Whether the user is writing a message or using another terminal. This terminal must not take the focus
 * then, or the next keys would answer its agent.
 */
function isTyping(): boolean {
  const field = document.activeElement
  if (!(field instanceof HTMLElement)) return false
  const isInput = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
  const text = isInput ? field.value : field.isContentEditable && field.textContent
  return Boolean(text) || field.closest('[data-terminal-id]') !== null
}
