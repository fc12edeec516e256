/*
 * Collects the chunks of one initial snapshot and hands the finished snapshot to the base class,
 * which then applies the live output that arrived in the meantime. An assembly lives as long as
 * one request, and a chunk that doesn't fit starts a new request through `resync`.
 */
import type { BaselineChunk, TerminalWatchRequest } from '../../contracts/wire/terminalWatch.ts'
import { CursorSyncedTerminalWatch } from './CursorSyncedTerminalWatch.ts'
import { RETAINED_UNITS, RetainedOutput } from './RetainedOutput.ts'

type Assembly = { first: BaselineChunk; nextIndex: number; output: RetainedOutput }

/**
 * Watches a terminal with version 2 of the protocol, which also suits slow connections. Receives the initial
 * output in small chunks and acknowledges each. After a disconnect, receives only the missing part.
 */
export class BaselineTerminalWatch extends CursorSyncedTerminalWatch {
  #assembly: Assembly | undefined

  handleChunk(chunk: BaselineChunk): void {
    const { watchId, chunkIndex } = chunk
    if (!this.isAwaiting(watchId)) return
    // Each chunk restarts the time limit, so a slow transfer may take longer than the limit in
    // total.
    this.armDeadline()
    const assembly = (this.#assembly ??= this.#startAssembly(chunk))
    // A repeated chunk is already in the output. Appending it again would duplicate text, and a
    // resync would waste the transfer.
    if (assembly && chunkIndex < assembly.nextIndex) return
    if (!assembly || !continues(assembly, chunk)) return this.resync()

    const { output, first } = assembly
    assembly.nextIndex += 1
    output.append(chunk.data, chunk.terminalColumns)
    const cursorSync = { version: 2, watchId, throughCursor: chunk.toCursor } as const
    this.outlet.send({ type: 'terminal-watch-baseline-ack', id: this.id, cursorSync })
    if (assembly.nextIndex >= chunk.chunkCount) {
      const { processState, terminalSize } = chunk
      this.handleResult(watchId, { ...output.snapshot(), processState, terminalSize })
    } else if (output.cursor - first.fromCursor > RETAINED_UNITS) this.resync()
  }

  protected override request(watchId: string): TerminalWatchRequest {
    // Chunks of the previous request must not be continued under the new watch id.
    this.#assembly = undefined
    const { generation = null, cursor = 0 } = this.retained ?? {}
    const resume = generation === null ? {} : { resume: { generation, cursor } }
    return { version: 2, watchId, maxChunkBytes: 4096, maxWindowBytes: 8192, ...resume }
  }

  #startAssembly(first: BaselineChunk): Assembly | undefined {
    // A served resume continues after the retained output. Otherwise the text starts empty at the
    // first chunk's position: if that chunk covers 500 to 600, the cursor starts at 500, and the
    // next chunk must start at 600.
    const base = first.resumeServed
      ? this.currentSnapshot
      : { ...first, data: '', toCursor: first.fromCursor }
    return base && { first, nextIndex: 0, output: new RetainedOutput(base) }
  }
}

function continues({ first, nextIndex, output }: Assembly, chunk: BaselineChunk): boolean {
  return (
    chunk.chunkIndex === nextIndex &&
    chunk.generation === output.generation &&
    chunk.resumeServed === first.resumeServed &&
    chunk.fromCursor === output.cursor
  )
}
