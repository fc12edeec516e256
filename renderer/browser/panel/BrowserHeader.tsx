import { AppWindow, Maximize2, Minimize2, PanelRight, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { msg, t } from '../../frame/text/t.ts'
import { usePendingActionsStore } from '../../remote/keyedActions.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { hasMacTrafficLights } from '../../shell/chrome/titleBar.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { BROWSER_WINDOW_ACTION, extractBrowserToWindow, injectBrowserToMain } from '../windowActions.ts'
import { BrowserDeviceCodeChip } from './BrowserDeviceCodeChip.tsx'

const CONTROLS = 'quorvane-overlay-header__controls'
const panels = usePanelStore.getState

/**
 * The header of a floating browser or a separate window. It contains the tabs if the browser fills the
 * window.
 */
export function BrowserHeader({ isWindow, tabStrip }: { isWindow: boolean; tabStrip?: ReactNode }) {
  return (
    <header
      className={`quorvane-overlay-header flex shrink-0 items-center gap-1 border-b border-border pe-2 ${
        tabStrip ? 'h-9' : 'quorvane-overlay-header--no-drag h-8 ps-3'
      }`}
    >
      {tabStrip && hasMacTrafficLights() && <span className="w-17 shrink-0" />}
      {tabStrip ?? <h2 className="text-xs font-medium">{t('Browser')}</h2>}
      <BrowserDeviceCodeChip />
      {!tabStrip && <span className="flex-1" />}
      {isWindow ? <BackToMainButton /> : <OverlayButtons />}
    </header>
  )
}

const useIsMovingWindow = () => usePendingActionsStore(({ pending }) => BROWSER_WINDOW_ACTION in pending)

function BackToMainButton() {
  return (
    <IconButton
      size="sm"
      className={CONTROLS}
      label={t('Back to the main window')}
      isPending={useIsMovingWindow()}
      onPress={injectBrowserToMain}
    >
      <PanelRight aria-hidden />
    </IconButton>
  )
}

function OverlayButtons() {
  const isPanelOpen = usePanelStore((state) => state.browserPanelOpen)
  const isMaximized = usePanelStore((state) => state.browserOverlayMaximized)
  const isMoving = useIsMovingWindow()
  const toPanel = () => {
    panels().setBrowserOverlayMaximized(false)
    panels().setBrowserOverlayOpen(false)
    panels().openBrowserPanel()
  }
  return (
    <>
      {!isPanelOpen && (
        <IconButton
          size="sm"
          className={CONTROLS}
          label={isMaximized ? t(msg('Restore', 'former size of a window')) : t('Maximise')}
          onPress={() => panels().setBrowserOverlayMaximized(!isMaximized)}
        >
          {isMaximized ? <Minimize2 aria-hidden /> : <Maximize2 aria-hidden />}
        </IconButton>
      )}
      {hasClientCapability('nativeBrowserWebContents') && (
        <IconButton
          size="sm"
          className={CONTROLS}
          label={t('Open in its own window')}
          isPending={isMoving}
          onPress={extractBrowserToWindow}
        >
          <AppWindow aria-hidden />
        </IconButton>
      )}
      {isPanelOpen ? (
        <IconButton size="sm" className={CONTROLS} label={t('Back to the panel')} onPress={toPanel}>
          <PanelRight aria-hidden />
        </IconButton>
      ) : (
        <IconButton
          size="sm"
          className={CONTROLS}
          label={t('Close')}
          onPress={() => panels().setBrowserOverlayOpen(false)}
        >
          <X aria-hidden />
        </IconButton>
      )}
    </>
  )
}
