import type { ThreadNotice } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import type { TerminalControlSequences } from '../../renderer/contracts/wire/terminalControlSequences.ts'

const OF_STATE: Record<string, ThreadNotice['outcome'] | undefined> = {
  done: 'finished',
  blocked: 'needs_approval',
  error: 'error',
}
/** Sequences that end with the character which rings the bell elsewhere. Links are the commonest. */
const STRING = /\x1b[\]PX^_][^\x07\x1b]*(?:\x07|\x1b\\)/g
const UNFINISHED = /\x1b(?:[\]PX^_][^\x07\x1b]*\x1b?)?$/
const MAX_CARRY = 65_536

/**
 * Whether a program in a terminal calls for its user, asked with each part of its output in turn. Few programs tell their
 * state; the others send a notification or, where they don't know the terminal, ring its bell.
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
