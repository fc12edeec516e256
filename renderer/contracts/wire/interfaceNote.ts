import type { TerminalProgramStatus } from './terminalControlSequences.ts'

/**
 * The environment variable with the path of a file, to which an agent's own terminal interface writes its
 * current session.
 */
export const SESSION_FILE_VARIABLE = 'QUORVANE_SESSION_FILE'

/**
 * What an agent's terminal interface writes to the file that `SESSION_FILE_VARIABLE` names. `session_id` has
 * the same name as in Claude's hooks.
 */
export type InterfaceNote = { session_id: string; state?: TerminalProgramStatus['state'] }
