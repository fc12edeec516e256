import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable'
import { expect, it } from 'vitest'
import { createHistories } from '../history/histories.ts'
import { openStore } from '../store/openStore.ts'
import { toLine } from '../testing/readHistory.ts'
import { trackPrinted } from './printedPieces.ts'
import { createUpdateMapper } from './updateMapper.ts'

const numbers = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => `${from + index}\n`).join('')

it.each([
  [
    'if the agent reports it in pieces',
    ['one\n', 'one\n', 'two\n'],
    0,
    'command success: make > one\none\ntwo\n',
  ],
  [
    'if the agent reports it in overlapping pieces',
    [numbers(0, 2000), numbers(500, 2500), numbers(1000, 3000)],
    0,
    `command success: make > ${numbers(0, 3000)}`,
  ],
  [
    'without the exit code that the agent appends',
    ['out\n', '\n\nCommand exited with code 3'],
    1,
    'command error: make > out\n',
  ],
])('shows the full output of a command %s', (_name, pieces, exit_code, line) => {
  const track = trackPrinted()
  const mapper = createUpdateMapper('t')
  const told = (rest: object) =>
    mapper.map(track({ sessionUpdate: 'tool_call_update', toolCallId: '1', ...rest } as SessionUpdate))
  const events = [
    ...mapper.map({ sessionUpdate: 'tool_call', toolCallId: '1', kind: 'execute', title: 'make' }),
    ...pieces.slice(0, -1).flatMap((data) => told({ _meta: { terminal_output: { data } } })),
    ...told({
      status: exit_code ? 'failed' : 'completed',
      _meta: { terminal_output: { data: pieces.at(-1) }, terminal_exit: { exit_code } },
    }),
  ]
  const histories = createHistories(openStore(':memory:'))
  histories.apply('t', events)
  const [item] = [...histories.items.backwards('t')].map((placed) => placed.item)
  expect(toLine(item!)).toBe(line)
  expect(item!.payload.exitCode).toBe(exit_code && 3)
})
