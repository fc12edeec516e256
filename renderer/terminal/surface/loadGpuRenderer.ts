import { WebglAddon } from '@xterm/addon-webgl'
import type { IDisposable, Terminal } from '@xterm/xterm'
import { installCanvasFontWorkaround } from './terminalFonts.ts'

/** Where it can't be had, or is lost later, the widget draws with plain elements. */
export function loadGpuRenderer(widget: Terminal, onFailure?: () => void): IDisposable | undefined {
  let renderer: WebglAddon | undefined
  const giveUp = () => {
    renderer?.dispose()
    onFailure?.()
  }
  try {
    installCanvasFontWorkaround()
    renderer = new WebglAddon()
    renderer.onContextLoss(giveUp)
    widget.loadAddon(renderer)
    return renderer
  } catch {
    giveUp()
    return undefined
  }
}
