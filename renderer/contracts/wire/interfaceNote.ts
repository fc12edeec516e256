import type { TerminalProgramStatus } from './terminalControlSequences.ts'

/** Names the file to which an agent's own terminal interface writes its current session. */
export const SESSION_FILE_VARIABLE = 'QUORVANE_SESSION_FILE'

/** `session_id` has the name that Claude's hooks give it. */
export type InterfaceNote = { session_id: string; state?: TerminalProgramStatus['state'] }
