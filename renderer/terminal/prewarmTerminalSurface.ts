/*
 * Opens a terminal outside the visible area, writes one sample into it, waits two animation frames
 * and removes it again. The promise of the first call is kept at module level, so later calls get
 * the same one and draw nothing, even if that run failed.
 */
import { Terminal } from '@xterm/xterm'
import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import { loadGpuRenderer } from './surface/loadGpuRenderer.ts'
import { loadTerminalFonts, terminalFontStack } from './surface/terminalFonts.ts'

const FONT_SIZE = 12
const SAMPLE = [
  'Quorvane terminal prewarm',
  'abcdefghijklmnopqrstuvwxyz ABCDEFGHIJKLMNOPQRSTUVWXYZ',
  '0123456789 !"#$%&\'()*+,-./:;<=>?@[\\]^_`{|}~',
  '┌─┬─┐│ ││└─┴─┘ █▓▒░●○◆▄▀→←↑↓',
].join('\r\n')

let prewarming: Promise<void> | undefined

/**
 * Renders a hidden terminal once, so that the fonts and glyphs are cached for the first real one. Never
 * rejects.
 */
export function prewarmTerminalSurface(): Promise<void> {
  return (prewarming ??= drawSample().catch(() => undefined))
}

async function drawSample(): Promise<void> {
  const { terminalFontFamily } = useSharedSettingsStore.getState()
  // Must come before the terminal opens, because xterm measures its character cells then and would
  // measure a fallback font.
  await loadTerminalFonts(terminalFontFamily, FONT_SIZE)
  const element = document.createElement('div')
  element.inert = true
  element.ariaHidden = 'true'
  element.style.cssText = 'position:fixed;top:0;left:-10000px;width:320px;height:160px;opacity:0;z-index:-1'
  document.body.append(element)
  const widget = new Terminal({
    fontFamily: terminalFontStack(terminalFontFamily),
    fontSize: FONT_SIZE,
    scrollback: 16,
  })
  try {
    widget.open(element)
    loadGpuRenderer(widget)
    widget.write(SAMPLE)
    // Frame callbacks run before painting, so only the second one shows that a frame has passed
    // since the write.
    await new Promise(requestAnimationFrame)
    await new Promise(requestAnimationFrame)
  } finally {
    widget.dispose()
    element.remove()
  }
}
