import type { Terminal } from '@xterm/xterm'

const DEFAULT_STACK = "'Geist Mono Variable', 'Geist Mono', 'JetBrains Mono', 'Cascadia Code', monospace"

export function quoteFontFamily(name: string): string {
  return `"${name.replace(/[\\"\0-\x1f\x7f]/g, (each) => `\\${each.charCodeAt(0).toString(16)} `)}"`
}

export function terminalFontStack(name: string): string {
  return name ? `${quoteFontFamily(name)}, ${DEFAULT_STACK}` : DEFAULT_STACK
}

/**
 * Loads the fonts of a terminal. If a font were still loading when the widget measures its characters, the
 * widget would keep the size of the fallback font.
 */
export async function loadTerminalFonts(name: string, size: number): Promise<void> {
  const faces = [name, 'Geist Mono Variable']
    .filter(Boolean)
    .map((family) => `${size}px ${quoteFontFamily(family)}`)
  await Promise.allSettled(
    faces.flatMap((face) => [face, `700 ${face}`]).map(async (face) => document.fonts.load(face)),
  )
}

export function applyTerminalFontFamily({ options }: Pick<Terminal, 'options'>, name: string): void {
  const stack = terminalFontStack(name)
  // The widget measures its characters again when this option changes, but not when a font has loaded. So
  // select another font for a moment.
  if (options.fontFamily === stack) options.fontFamily = 'monospace'
  options.fontFamily = stack
}

let isCanvasChecked = false

/**
 * The GPU renderer sets canvas fonts with a leading space, which some browsers reject. Makes them accept such
 * fonts.
 */
export function installCanvasFontWorkaround(): void {
  const context = isCanvasChecked ? null : document.createElement('canvas').getContext('2d')
  isCanvasChecked = true
  if (!context) return
  context.font = '20px monospace'
  if (!context.font.includes('20px')) return
  context.font = ' normal 16px monospace'
  if (context.font.includes('16px')) return
  for (const kind of [CanvasRenderingContext2D, globalThis.OffscreenCanvasRenderingContext2D]) {
    const font = kind && Object.getOwnPropertyDescriptor(kind.prototype, 'font')
    if (!font?.configurable) continue
    Object.defineProperty(kind.prototype, 'font', {
      ...font,
      set(value: unknown) {
        font.set?.call(this, typeof value === 'string' ? value.trimStart() : value)
      },
    })
  }
}
