import type { ThreadNotice } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import type { TerminalControlSequences } from '../../renderer/contracts/wire/terminalControlSequences.ts'

const OF_STATE: Record<string, ThreadNotice['outcome'] | undefined> = {
  done: 'finished',
  blocked: 'needs_approval',
  error: 'error',
}
/** Control sequences that may end with the bell character without ringing it. Most of them are links. */
const STRING = /\x1b[\]PX^_][^\x07\x1b]*(?:\x07|\x1b\\)/g
const UNFINISHED = /\x1b(?:[\]PX^_][^\x07\x1b]*\x1b?)?$/
const MAX_CARRY = 65_536

/**
 * Returns a function that reads a terminal's output part by part, and returns whether the program
 * wants the user's attention. Few programs report their state. Others send a notification or, if they
 * don't know the terminal, ring its bell.
 */
export function createAttentionReader() {
  let carry = ''
  return ({
    cleaned,
    notifications,
    statuses,
  }: Pick<TerminalControlSequences, 'cleaned' | 'notifications' | 'statuses'>):
    | ThreadNotice['outcome']
    | undefined => {
    const text = ((carry.length > MAX_CARRY ? '' : carry) + cleaned).replace(STRING, '')
    carry = UNFINISHED.exec(text)?.[0] ?? ''
    const rings = text.slice(0, text.length - carry.length).includes('\x07')
    const state = statuses.at(-1)?.state
    return OF_STATE[state ?? ''] ?? (rings || notifications.length > 0 ? 'needs_reply' : undefined)
  }
}
