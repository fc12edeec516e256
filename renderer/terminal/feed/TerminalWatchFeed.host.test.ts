/*
 * Runs the feed against the host's real `TerminalWatches`, with a fake socket that passes frames
 * between them in memory. The first test checks that a size change without output reaches both
 * present and later watchers. The second loses, repeats and reorders frames, restarts the terminal
 * and disconnects the feed, then compares the text a watcher has built up with the host's own
 * output.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { HostSocket } from '../../../host/hostModule.ts'
import { OutputTail } from '../../../host/terminals/outputTail.ts'
import type { Terminal } from '../../../host/terminals/terminal.ts'
import { TerminalWatches } from '../../../host/terminals/terminalWatches.ts'
import type { HostSocketFrame } from '../../contracts/wire/frames.ts'
import { type TerminalSender, TerminalWatchFeed } from './TerminalWatchFeed.ts'

// The second test installs fake timers, which would otherwise stay in place if it failed.
afterEach(() => vi.useRealTimers())

function silentTerminal(generation: number): Terminal {
  const output = new OutputTail(200_000)
  const facts = { status: 'ready', generation, processState: 'running', terminalSize: null }
  const snapshot = () => ({ ...facts, ...output.readWholeLines(), toCursor: output.end })
  return { generation, output, size: { cols: 80, rows: 24 }, snapshot } as Terminal
}

it("reports a terminal's new size even if its program prints nothing", async () => {
  const terminal = silentTerminal(1)
  const host = new TerminalWatches(() => terminal)
  const feed = new TerminalWatchFeed()
  const socket = {
    waitingBytes: 0,
    send: (frame: HostSocketFrame) => feed.handleServerMessage(frame),
  } as unknown as HostSocket
  feed.setSender(
    (message) => {
      // Answers after `feed.watch` has returned, as a real connection would. The `await` below
      // lets this answer arrive before the size changes.
      if (message.type === 'terminal-watch') queueMicrotask(() => host.watch(socket, 't', message.cursorSync))
      return true
    },
    { cursorSyncVersion: 1 },
  )
  const told: unknown[] = []
  feed.watch('t', { onSize: (size) => told.push(size), onOutput: () => told.push('output') })
  await Promise.resolve()
  const size = { cols: 200, rows: 50 }
  Object.assign(terminal, { size })
  host.changed('t')
  // This watcher joins late and gets the size from the retained snapshot, hence the second entry
  // in `told`.
  feed.watch('t', { onSnapshot: ({ terminalSize }) => told.push(terminalSize) })
  host.close()
  expect(told).toEqual([size, size])
})

it.each([1, 2] as const)(
  "shows exactly the host's output over an unreliable connection (protocol version %s)",
  (cursorSyncVersion) => {
    vi.useFakeTimers()
    let seed = 7
    // A seeded generator makes each run inject the same faults. The first call turns 7 into
    // 337,897, a share of about 0.00016, so it returns true for 0.05.
    const chance = (share: number) => (seed = (seed * 48_271) % 2_147_483_647) / 2_147_483_647 < share
    let terminal = silentTerminal(1)
    const host = new TerminalWatches(() => terminal)
    const feed = new TerminalWatchFeed()
    const wire: HostSocketFrame[] = []
    const socket = {
      waitingBytes: 0,
      send: (frame: HostSocketFrame) => wire.push(frame),
    } as unknown as HostSocket
    const sender: TerminalSender = (message) => {
      if (message.type === 'terminal-watch') host.watch(socket, message.id, message.cursorSync)
      if (message.type === 'terminal-watch-baseline-ack')
        host.acknowledge(socket, message.id, message.cursorSync)
      return true
    }
    function print(text: string, faultShare: number) {
      terminal.output.append(text)
      host.flush('t')
      // Handling a frame can make the host send more, for instance the next chunk after an
      // acknowledgement, so this goes on until the wire is empty.
      for (let round = 0; round < 2 || wire.length > 0; round += 1) {
        const frames = wire.splice(0)
        for (const frame of chance(faultShare) ? frames.reverse() : frames) {
          // Two separate draws, so a frame can arrive not at all, once or twice.
          if (!chance(faultShare)) feed.handleServerMessage(frame)
          if (chance(faultShare)) feed.handleServerMessage(frame)
        }
      }
      // The shorter step lets a request that waits for its 10-second limit stay open across
      // several lines. The longer one passes that limit within a single print.
      vi.advanceTimersByTime(faultShare ? 3000 : 20_000)
    }
    let shown = ''
    feed.setSender(sender, { cursorSyncVersion })
    feed.watch('t', { onOutput: (data) => (shown += data), onSnapshot: ({ data }) => (shown = data) })

    for (let line = 0; line < 300; line += 1) {
      if (line === 100) {
        // The new process counts its output from 0 again. Its generation tells its positions apart
        // from the old ones.
        terminal = silentTerminal(2)
        feed.emitReset('t')
      }
      if (line === 200) feed.setSender(null)
      if (line === 210) feed.setSender(sender, { cursorSyncVersion })
      print(`${line} ${'🥐é'.repeat(30)}\n`, 0.05)
    }
    // A lost frame is noticed only when a later one leaves a gap, so some prints without faults
    // must follow before the comparison.
    for (const last of ['a', 'b', 'c']) print(last, 0)
    expect(shown).toBe(terminal.output.read(0))
  },
)
