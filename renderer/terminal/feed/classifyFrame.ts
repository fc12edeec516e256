import type { OutputCursor } from '../../contracts/wire/terminalWatch.ts'

export type StreamPosition = { generation: number | null; cursor: number }
export type OutputFrame = Omit<OutputCursor, 'watchId'> & { data: string }

/** What a frame means to somebody who has read up to a position. Of an overlapping one, only the new part counts. */
export function classifyFrame(
  { generation, cursor }: StreamPosition,
  frame: OutputFrame,
): { kind: 'resync' | 'duplicate' } | { kind: 'append'; data: string } {
  if (generation !== frame.generation || frame.fromCursor > cursor) return { kind: 'resync' }
  if (frame.toCursor <= cursor) return { kind: 'duplicate' }
  return { kind: 'append', data: frame.data.slice(cursor - frame.fromCursor) }
}
