/** Converts any form of base64 to the standard form, and decodes the first bytes. */
export function decodeBase64Bytes(
  text: string,
): { text: string; bytes: Uint8Array<ArrayBuffer> } | undefined {
  const normalized = isStandardBase64(text) ? text : normalizeBase64(text)
  if (normalized === undefined) return undefined
  // The first bytes are enough to determine the type of the image.
  const leading = atob(normalized.slice(0, 44))
  // 44 characters are 11 groups of four, so at most 33 bytes. `atob` returns one character per
  // byte, which makes each character code a byte value.
  return { text: normalized, bytes: Uint8Array.from(leading, (char) => char.charCodeAt(0)) }
}

export function sniffImageMime(bytes: Uint8Array): string | undefined {
  // With one character per byte, the binary signatures below can be compared as strings.
  const start = String.fromCharCode(...bytes.subarray(0, 64))
  if (start.startsWith('\x89PNG')) return 'image/png'
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (start.startsWith('GIF8')) return 'image/gif'
  // Other formats, such as WAV, are also RIFF containers, so the name at offset 8 has to match
  // too.
  if (start.startsWith('RIFF') && start.startsWith('WEBP', 8)) return 'image/webp'
  return svgMimeOf(start)
}

interface DataUrl {
  head: string
  body: string
  isBase64: boolean
  label: string | undefined
}

export function parseDataUrl(text: string): DataUrl | undefined {
  const url = text.trimStart()
  const comma = url.indexOf(',')
  if (comma < 0 || !/^data:/i.test(url)) return undefined
  const head = url.slice(0, comma)
  // The label of `data:image/PNG;base64` is `image/png`. For `data:;base64` it is empty, which the
  // return below turns into undefined.
  const label = head.slice('data:'.length).split(';', 1)[0]?.toLowerCase()
  return { head, body: url.slice(comma + 1), isBase64: /;base64$/i.test(head), label: label || undefined }
}

export function svgMimeOf(text: string): string | undefined {
  return /^\s*(?:<svg[\s>]|<\?xml)/i.test(text) ? 'image/svg+xml' : undefined
}

function isStandardBase64(text: string): boolean {
  return text.length % 4 === 0 && /^[a-z0-9+/]+={0,2}$/i.test(text)
}

/** Accepts the URL-safe form, line breaks and missing padding. */
function normalizeBase64(text: string): string | undefined {
  const standard = text.replaceAll(/\s+/g, '').replaceAll('-', '+').replaceAll('_', '/')
  let end = standard.length
  // Drops any padding, so that the amount needed can be computed from the content alone.
  while (standard[end - 1] === '=') end--
  // A single leftover character holds 6 bits, too few for a byte, so no padding can complete it.
  // Two or three leftovers are fine: 6 characters are padded to 8.
  if (end % 4 === 1) return undefined
  const padded = standard.slice(0, end).padEnd(Math.ceil(end / 4) * 4, '=')
  // Rejects text that has become empty or still contains characters outside the alphabet.
  return isStandardBase64(padded) ? padded : undefined
}
