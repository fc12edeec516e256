import type { HttpBridgeFrame, HttpBridgeWindowFrame } from '../../renderer/contracts/wire/httpBridge.ts'

export type Failure = { name: string; message: string; code?: unknown; status?: unknown }

export type WindowMessage =
  | { kind: 'call'; id: number; name: string; argument?: unknown }
  /** The page has added a listener for this event. */
  | { kind: 'listen'; name: string }
  | { kind: 'frame'; frame: HttpBridgeWindowFrame & { requestId: string } }

export type ShellMessage =
  | { kind: 'result'; id: number; value?: unknown }
  | { kind: 'failure'; id: number; failure: Failure }
  | { kind: 'event'; name: string; value?: unknown }
  | { kind: 'frame'; frame: HttpBridgeFrame }

type Place = { path: string[]; length: number }

/**
 * Encodes a message: first the length of a header, then the header as JSON, then the message's byte arrays.
 * The header contains the rest of the message, and says where the byte arrays belong.
 */
export function encodeLinkMessage(message: WindowMessage | ShellMessage): Uint8Array<ArrayBuffer> {
  const found: { path: string[]; bytes: Uint8Array }[] = []
  const plain = takeOutBytes(message, [], found)
  const places = found.map(({ path, bytes }): Place => ({ path, length: bytes.length }))
  const header = new TextEncoder().encode(JSON.stringify([plain, places]))
  const encoded = new Uint8Array(places.reduce((sum, { length }) => sum + length, 4 + header.length))
  new DataView(encoded.buffer).setUint32(0, header.length)
  let offset = 4
  for (const bytes of [header, ...found.map((each) => each.bytes)]) {
    encoded.set(bytes, offset)
    offset += bytes.length
  }
  return encoded
}

export function decodeLinkMessage<Message extends WindowMessage | ShellMessage>(
  encoded: Uint8Array,
): Message {
  let offset = 4 + new DataView(encoded.buffer, encoded.byteOffset).getUint32(0)
  const header = new TextDecoder().decode(encoded.subarray(4, offset))
  const [message, places] = JSON.parse(header) as [Message, Place[]]
  for (const { path, length } of places) {
    let holder = message as Record<string, unknown>
    for (const [index, key] of path.entries()) {
      if (!Object.hasOwn(holder, key)) throw new Error('The message has no place for its bytes.')
      if (index < path.length - 1) holder = holder[key] as Record<string, unknown>
      // Copy the bytes into a buffer of their own. Callers use the array's whole buffer, which would
      // otherwise contain the entire message.
      else holder[key] = new Uint8Array(encoded.subarray(offset, offset + length))
    }
    offset += length
  }
  return message
}

/** Replaces byte arrays by null, and collects them in `found`. Copies only objects that contain some. */
function takeOutBytes(
  value: unknown,
  path: string[],
  found: { path: string[]; bytes: Uint8Array }[],
): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (ArrayBuffer.isView(value)) {
    found.push({ path: [...path], bytes: new Uint8Array(value.buffer, value.byteOffset, value.byteLength) })
    return null
  }
  let copy: object | undefined
  for (const [key, member] of Object.entries(value)) {
    path.push(key)
    const plain = takeOutBytes(member, path, found)
    path.pop()
    if (Object.is(plain, member)) continue
    copy = Object.assign(copy ?? (Array.isArray(value) ? [...value] : { ...value }), { [key]: plain })
  }
  return copy ?? value
}
