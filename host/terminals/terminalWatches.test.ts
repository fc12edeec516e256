/*
 * Checks with a fake socket and a fake terminal that one window can't make the host remember an
 * unlimited number of watches.
 */
import { expect, it, vi } from 'vitest'
import type { HostSocket } from '../hostModule.ts'
import type { Terminal } from './terminal.ts'
import { TerminalWatches } from './terminalWatches.ts'

it('limits the number and length of the terminal ids that are watched before the terminals start', () => {
  const send = vi.fn()
  const socket = { send } as unknown as HostSocket
  const watches = new TerminalWatches(() => undefined)
  const ids = ['x'.repeat(1_000_000), ...Array.from({ length: 2000 }, (_, index) => `shell-${index}`)]
  for (const id of ids) watches.watch(socket, id, undefined)
  const terminal = { snapshot: () => ({ data: '', toCursor: 0 }) } as Terminal
  for (const id of ids) watches.started(id, terminal)
  // The id with a million letters is dropped and only the first 500 others are kept, so 500
  // answers are sent.
  expect(send.mock.calls.length).toBeLessThan(1000)
  expect(send.mock.calls[0]).toMatchObject([{ id: 'shell-0' }])
  watches.close()
})
