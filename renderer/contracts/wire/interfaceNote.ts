import type { TerminalProgramStatus } from './terminalControlSequences.ts'

/** Names the file in which an agent's own interface has written down the session that it is in. */
export const SESSION_FILE_VARIABLE = 'QUORVANE_SESSION_FILE'

/** `session_id` as Claude's hooks write it. */
export type InterfaceNote = { session_id: string; state?: TerminalProgramStatus['state'] }
