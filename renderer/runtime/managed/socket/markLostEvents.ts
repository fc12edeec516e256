import type { DesktopFrame } from '../../../contracts/wire/desktopFrames.ts'

/**
 * Returns a function that inserts a `resync-required` frame wherever a sequence number is missing. Pass it
 * the frames exactly as the socket delivers them, because `coalesceDesktopFrames` drops some and so creates
 * gaps of its own.
 */
export function createLostEventMarker(): (frame: DesktopFrame) => DesktopFrame[] {
  let last: number | undefined
  return (frame) => {
    if (frame.kind === 'ready') last = frame.seq
    if (frame.kind === 'resync-required') last = undefined
    if (frame.kind !== 'event' || frame.space !== 'loopback' || frame.seq === undefined) return [frame]
    const hasHole = last !== undefined && frame.seq > last + 1
    last = Math.max(last ?? 0, frame.seq)
    return hasHole ? [{ kind: 'resync-required' }, frame] : [frame]
  }
}
