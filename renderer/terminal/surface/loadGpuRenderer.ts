import { WebglAddon } from '@xterm/addon-webgl'
import type { IDisposable, Terminal } from '@xterm/xterm'
import { installCanvasFontWorkaround } from './terminalFonts.ts'

/** Loads the GPU renderer. If it isn't available or fails later, the widget uses DOM elements. */
export function loadGpuRenderer(widget: Terminal, onFailure?: () => void): IDisposable | undefined {
  if (!hasGpu()) return undefined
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

let isGpuThere: boolean | undefined

/** Whether there is a real GPU. If the browser emulates it, DOM elements are much faster. */
function hasGpu(): boolean {
  if (isGpuThere !== undefined) return isGpuThere
  const context = document
    .createElement('canvas')
    .getContext('webgl2', { failIfMajorPerformanceCaveat: true })
  const about = context?.getExtension('WEBGL_debug_renderer_info')
  const name = about ? String(context?.getParameter(about.UNMASKED_RENDERER_WEBGL)) : ''
  return (isGpuThere = context !== null && !/swiftshader|llvmpipe|basic render/i.test(name))
}
