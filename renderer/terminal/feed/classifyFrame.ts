import type { OutputCursor } from '../../contracts/wire/terminalWatch.ts'

export type StreamPosition = { generation: number | null; cursor: number }
export type OutputFrame = Omit<OutputCursor, 'watchId'> & { data: string }

/**
 * Decides what to do with a piece of a terminal's output, given the position up to which the output is
 * already known. If the piece overlaps the known output, returns only its new part.
 */
export function classifyFrame(
  { generation, cursor }: StreamPosition,
  frame: OutputFrame,
): { kind: 'resync' | 'duplicate' } | { kind: 'append'; data: string } {
  if (generation !== frame.generation || frame.fromCursor > cursor) return { kind: 'resync' }
  if (frame.toCursor <= cursor) return { kind: 'duplicate' }
  return { kind: 'append', data: frame.data.slice(cursor - frame.fromCursor) }
}
