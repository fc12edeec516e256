/*
 * Runs the agent against a simulated terminal to check when it types and which keys it sends.
 * `startAgent` captures the run that the agent requests, and `print` appends output and reports it
 * as a terminal would. The tests then compare the recorded writes.
 */
import { expect, it, vi } from 'vitest'
import type { HostContext } from '../hostContext.ts'
import type { TerminalRun } from '../terminals/terminals.ts'
import { ownPlace } from '../trust/trustedPlace.ts'
import { InteractiveAgent } from './interactiveAgent.ts'

// Every wait ends at once.
vi.mock('node:timers/promises', () => ({ setTimeout: async () => undefined }))

function startAgent(more: { asksWhy?: string } = {}) {
  let run: TerminalRun | undefined
  const signals = { runInTerminal: (asked: TerminalRun) => void (run = asked) }
  const command = {
    threadId: 'one',
    file: 'agent',
    args: [],
    place: Promise.resolve(ownPlace('/')),
    env: {},
    ...more,
  }
  const agent = new InteractiveAgent({ signals } as unknown as HostContext, command, {
    onExit: () => undefined,
    onRefused: () => undefined,
    onState: () => undefined,
    onQuestion: () => undefined,
    onEntered: () => undefined,
  })
  // The program shows what is pasted into it.
  const echo = (text: string) => text.startsWith('\x1b[200~') && print(text)
  const write = vi.fn<(text: string) => void>(echo)
  let printed = ''
  const output = {
    // The agent's first read starts at 0 - 8, the length of the paste sequence. Without the clamp,
    // `slice` would count from the end.
    read: (from: number) => printed.slice(Math.max(0, from)),
    get end() {
      return printed.length
    },
  }
  const snapshot = () => ({ data: printed })
  const size = { cols: 80, rows: 24 }
  const terminal = { write, output, snapshot, size } as unknown as Parameters<TerminalRun['onOutput']>[0]
  // The constructor requests the run synchronously, so `run` is already set.
  run!.onStarted(terminal, () => true)
  function print(text: string) {
    printed += text
    run!.onOutput(terminal)
  }
  return { agent, write, print, echo }
}

// Each first output must not count as a drawn input field. In the third case it ends inside a
// sequence that the next output completes, so the trailing `4;0` isn't visible text.
it.each([
  ['prints nothing at first', '', '\x1b[?2004h> '],
  ['does not enable bracketed paste', '', '> '],
  [
    'enables bracketed paste long before it shows an input field',
    '\x1b[?25l\x1bP+q4d73\x1b\\\x1b]66;w=1; \x1b\\\x1b[?2004h\x1b_Gi=1;AAAA\x1b\\\x1b[1;1H   \x1b]4;0',
    ';?\x07\x1b[2;1HAsk anything',
  ],
  ['assumes that it runs in tmux', '\x1b[?2004h\x1bPtmux;\x1b\x1b[>0q\x1b\\', 'Ask anything'],
])('waits for the input field before pasting into a program that %s', async (_name, first, next) => {
  const { agent, write, print } = startAgent()
  agent.paste('Hello', { submit: true })
  if (first) print(first)
  // Lets pending promise callbacks run, so a paste that came too early would show up.
  await new Promise(setImmediate)
  expect(write).not.toHaveBeenCalled()

  print(next)
  await vi.waitFor(() => expect(write.mock.calls).toEqual([['\x1b[200~Hello\x1b[201~'], ['\r']]))
})

it('rejects the questions of all sub-agents before it pastes a message', async () => {
  const { agent, write, print, echo } = startAgent({ asksWhy: 'Why not?' })
  print('\x1b[?2004h> ')
  // A turn must have begun before the question. Otherwise, the agent would wait for the user's
  // answer instead of rejecting it.
  agent.noteState('working')
  agent.noteState('blocked')
  let [questions, isAskedWhy] = [2, false]
  write.mockImplementation((key) => {
    echo(key)
    // Escape switches between the question and its reason field, so a second Escape before Enter
    // would reopen the question.
    if (key === '\x1b') {
      isAskedWhy = !isAskedWhy
      print(isAskedWhy ? 'Why not?' : 'May I?')
    }
    if (key !== '\r' || questions === 0) return
    expect(isAskedWhy).toBe(true)
    isAskedWhy = false
    questions -= 1
    // The state stays blocked after the first rejection, which makes the agent refuse again: two
    // questions give two pairs of Escape and Enter.
    if (questions === 0) agent.noteState('working')
  })
  agent.paste('Stop', { submit: true })
  await vi.waitFor(() =>
    expect(write.mock.calls.flat()).toEqual(['\x1b', '\r', '\x1b', '\r', '\x1b[200~Stop\x1b[201~', '\r']),
  )
})
