import type { TerminalProgramStatus } from './terminalControlSequences.ts'

/**
 * The environment variable with the path of a file, to which an agent's own terminal interface writes its
 * current session.
 */
export const SESSION_FILE_VARIABLE = 'QUORVANE_SESSION_FILE'

/** The content of that session file. `session_id` has the same name as in Claude's hooks. */
export type InterfaceNote = { session_id: string; state?: TerminalProgramStatus['state'] }
