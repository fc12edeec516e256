import type { OutputCursor } from '../../contracts/wire/terminalWatch.ts'

export type StreamPosition = { generation: number | null; cursor: number }
export type OutputFrame = Omit<OutputCursor, 'watchId'> & { data: string }

/**
 * Decides how to handle a frame after reading up to a position. If the frame overlaps that position, only its
 * new part is returned.
 */
export function classifyFrame(
  { generation, cursor }: StreamPosition,
  frame: OutputFrame,
): { kind: 'resync' | 'duplicate' } | { kind: 'append'; data: string } {
  if (generation !== frame.generation || frame.fromCursor > cursor) return { kind: 'resync' }
  if (frame.toCursor <= cursor) return { kind: 'duplicate' }
  return { kind: 'append', data: frame.data.slice(cursor - frame.fromCursor) }
}
