/*
 * Builds the widget's theme from CSS variables of the page, with a fixed color wherever a variable
 * gives no usable one. Each value passes through a canvas context that is created once and shared
 * by later calls. The selection color is not read from the page.
 */
import type { ITheme } from '@xterm/xterm'
import { rgbToHex } from '../../theme/colors.ts'

const FALLBACKS = {
  dark: {
    background: '#2b2a2f',
    foreground: '#e7edf6',
    cursor: '#94bfff',
    selectionBackground: 'rgba(148, 191, 255, 0.24)',
  },
  light: {
    background: '#f1f1ef',
    foreground: '#132034',
    cursor: '#1d4c89',
    selectionBackground: 'rgba(29, 76, 137, 0.16)',
  },
}

let pixel: CanvasRenderingContext2D | null | undefined

export function readTerminalTheme(appearance: 'light' | 'dark', backgroundVar: string): ITheme {
  const style = getComputedStyle(document.documentElement)
  const read = (name: string) => plainColor(style.getPropertyValue(name).trim())
  const fallback = FALLBACKS[appearance]
  return {
    background: read(backgroundVar) ?? fallback.background,
    foreground: read('--foreground') ?? fallback.foreground,
    cursor: read('--accent') ?? fallback.cursor,
    selectionBackground: fallback.selectionBackground,
  }
}

/**
 * Converts a color to a hexadecimal or rgb value, using a canvas. In other formats, the widget accepts only
 * opaque colors.
 */
function plainColor(text: string): string | undefined {
  const context = (pixel ??= document.createElement('canvas').getContext('2d', { willReadFrequently: true }))
  if (!context) return undefined
  // An invalid color leaves `fillStyle` unchanged. After black and white it would therefore give
  // two different results, while a valid color gives the same one twice.
  const [color, again] = ['#000', '#fff'].map((before) => {
    context.fillStyle = before
    context.fillStyle = text
    return context.fillStyle
  })
  if (color === undefined || color !== again) return undefined
  if (/^(#|rgb)/.test(color)) return color
  // Clear the pixel first, or a translucent color would blend with the one painted by an earlier
  // call. An alpha of 128, for example, becomes 0.502.
  context.clearRect(0, 0, 1, 1)
  context.fillRect(0, 0, 1, 1)
  const [red = 0, green = 0, blue = 0, alpha = 0] = context.getImageData(0, 0, 1, 1).data
  return alpha === 255
    ? rgbToHex(red, green, blue)
    : `rgba(${red}, ${green}, ${blue}, ${(alpha / 255).toFixed(3)})`
}
