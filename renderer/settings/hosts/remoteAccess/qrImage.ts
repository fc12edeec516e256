/**
 * Turns text into a PNG data URL by painting the QR matrix on a canvas outside the page, with 8
 * pixels per module: a matrix of 27 rows, border included, gives 216 by 216 pixels.
 */
const SCALE = 8

/** Creates the image of a QR code. The library is loaded on first use. */
export async function createQrImage(text: string): Promise<string> {
  const { default: encode } = await import('qr')
  const rows = encode(text, 'raw', { ecc: 'medium', border: 1 })
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = rows.length * SCALE
  const context = canvas.getContext('2d')
  if (!context) throw new Error('This window cannot draw.')
  // A new canvas is transparent, so the light modules and the border get their color from this
  // fill. The loop paints only the dark modules.
  context.fillStyle = '#ffffff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.fillStyle = '#111827'
  for (const [y, row] of rows.entries()) {
    for (const [x, isDark] of row.entries()) {
      if (isDark) context.fillRect(x * SCALE, y * SCALE, SCALE, SCALE)
    }
  }
  return canvas.toDataURL('image/png')
}
