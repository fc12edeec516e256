import { MAX_MODES_LENGTH } from '../../renderer/contracts/wire/TerminalModes.ts'
import type {
  BaselineChunk,
  TerminalSnapshot,
  TerminalWatchRequest,
} from '../../renderer/contracts/wire/terminalWatch.ts'

export type ChunkedRequest = Extract<TerminalWatchRequest, { version: 2 }>

/** Whatever a window asks for, a baseline doesn't fall into more than a few thousand frames. */
const MIN_CHUNK_BYTES = 256

/** A snapshot as chunks of whole characters and one width each; only its end where the window has the rest. */
export function cutBaseline(
  snapshot: TerminalSnapshot,
  generation: number,
  request: ChunkedRequest,
): BaselineChunk[] {
  const { watchId, resume } = request
  const { processState, terminalSize, columnChanges = [] } = snapshot
  // A shortened one begins with the terminal's modes, in place of what the window may have of the text there.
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
