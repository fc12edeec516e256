import { useEffect } from 'react'
import { callHost } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import type { ThemeAppearance } from '../../theme/deriveThemePalette.ts'
import { captureRendererException } from '../telemetry/crashReporting.ts'

interface WindowChrome {
  appearance: ThemeAppearance
  /** Whether the window should be drawn on the system's translucent material. */
  materialEnabled: boolean
  /** Whether this window reports its appearance to the desktop shell. */
  isSynced: boolean
}

/** Asks the desktop shell for window buttons and a background material that match the page. */
export function useWindowChrome({ appearance, materialEnabled, isSynced }: WindowChrome): void {
  const isRemote = isRemoteHttpWebsocketTransport()
  useEffect(() => {
    const root = document.documentElement
    const markMaterial = (isOn: boolean) => (root.dataset.nativeMaterial = isOn ? 'on' : 'off')
    if (isRemote) {
      markMaterial(false)
      return
    }
    if (!isSynced || !globalThis.quorvane) return

    let isLatest = true
    const backgroundColor =
      getComputedStyle(root).getPropertyValue('--window-overlay-background').trim() || 'rgba(0, 0, 0, 0)'
    const symbolColor = appearance === 'dark' ? '#fafafa' : '#1f2937'
    callHost('setWindowChrome', { backgroundColor, symbolColor, materialEnabled, appearance }).then(
      ({ nativeCapable }) => isLatest && markMaterial(materialEnabled && nativeCapable),
      (error: unknown) => {
        if (isLatest) markMaterial(false)
        captureRendererException(error, { featureArea: 'window-chrome' })
      },
    )
    return () => {
      isLatest = false
    }
  }, [appearance, materialEnabled, isSynced, isRemote])
}
