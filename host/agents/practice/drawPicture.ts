import { crc32, deflateSync } from 'node:zlib'

/** A PNG of hills under a sun. The hue is in degrees. */
export function drawPicture(width: number, height: number, hue: number) {
  const rowLength = 1 + 3 * width
  const rows = Buffer.alloc(rowLength * height)
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      rows.set(colour(hue, lightness(x / height, y / height)), y * rowLength + 1 + 3 * x)
    }
  }
  // Eight bits for each of red, green and blue.
  const header = Buffer.concat([uint32(width), uint32(height), Buffer.from([8, 2, 0, 0, 0])])
  const png = Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ])
  return { type: 'image' as const, mimeType: 'image/png', data: png.toString('base64') }
}

function lightness(x: number, y: number): number {
  if (y > 0.8 + 0.05 * Math.sin(7 * x)) return 0.25
  if (y > 0.62 + 0.08 * Math.sin(4 * x + 2)) return 0.42
  return Math.hypot(x - 0.4, y - 0.3) < 0.11 ? 0.97 : 0.68 + 0.25 * y
}

function colour(hue: number, light: number): number[] {
  const strength = 0.5 * Math.min(light, 1 - light)
  return [0, 120, 240].map((own) => 255 * (light + strength * Math.cos(((hue - own) * Math.PI) / 180)))
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), data])
  return Buffer.concat([uint32(data.length), body, uint32(crc32(body))])
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}
