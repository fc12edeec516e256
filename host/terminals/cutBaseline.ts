import { MAX_MODES_LENGTH } from '../../renderer/contracts/wire/TerminalModes.ts'
import type {
  BaselineChunk,
  TerminalSnapshot,
  TerminalWatchRequest,
} from '../../renderer/contracts/wire/terminalWatch.ts'

export type ChunkedRequest = Extract<TerminalWatchRequest, { version: 2 }>

/**
 * Prevents a window from requesting chunks so small that a terminal's initial output takes more than a few
 * thousand frames.
 */
const MIN_CHUNK_BYTES = 256

/**
 * Splits the initial output of a terminal into chunks. A chunk never ends inside a character, and its whole
 * text was printed at the same terminal width. If the window already has the older output, only returns what
 * follows.
 */
export function cutBaseline(
  snapshot: TerminalSnapshot,
  generation: number,
  request: ChunkedRequest,
): BaselineChunk[] {
  const { watchId, resume } = request
  const { processState, terminalSize, columnChanges = [] } = snapshot
  // The earliest position from which a window can continue. If old output was dropped, the snapshot begins
  // with codes that restore the terminal's modes. They aren't part of the original output, so skip them.
  const oldest = snapshot.fromCursor === 0 ? 0 : snapshot.fromCursor + MAX_MODES_LENGTH
  const resumeServed =
    resume?.generation === generation && resume.cursor >= oldest && resume.cursor <= snapshot.toCursor
  const room = new Uint8Array(Math.min(Math.max(request.maxChunkBytes, MIN_CHUNK_BYTES), 65_536))
  const encoder = new TextEncoder()
  const pieces: Pick<BaselineChunk, 'fromCursor' | 'toCursor' | 'data' | 'terminalColumns'>[] = []
  let cursor = resumeServed ? resume.cursor : snapshot.fromCursor
  do {
    const fromCursor = cursor
    const columns = columnChanges.findLast((change) => change.fromCursor <= fromCursor)?.columns
    const end =
      columnChanges.find((change) => change.fromCursor > fromCursor)?.fromCursor ?? snapshot.toCursor
    const rest = snapshot.data.slice(fromCursor - snapshot.fromCursor, end - snapshot.fromCursor)
    const data = rest.slice(0, encoder.encodeInto(rest, room).read)
    cursor += data.length
    pieces.push({ fromCursor, toCursor: cursor, data, ...(columns && { terminalColumns: columns }) })
  } while (cursor < snapshot.toCursor)
  const shared = { watchId, generation, resumeServed, processState, terminalSize, chunkCount: pieces.length }
  return pieces.map((piece, chunkIndex) => ({ ...shared, ...piece, chunkIndex }))
}
