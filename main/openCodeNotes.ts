import { writeFileSync } from 'node:fs'
import { SESSION_FILE_VARIABLE } from '../renderer/contracts/wire/interfaceNote.ts'
import { createNoteTaker, type OpenCodeEvent } from './opencode/noteTaker.ts'

/*
 * Loaded by OpenCode's own interface: writes down what that does, and in which session. OpenCode takes each function that is
 * exported here for a plugin.
 */

/** OpenCode may load its plugins anew. The commands that it runs must not find the variable: some start OpenCode. */
const TAKEN = Symbol.for('quorvane.session-file')
const taken = globalThis as Record<symbol, string | undefined>
const file = (taken[TAKEN] ??= process.env[SESSION_FILE_VARIABLE])
delete process.env[SESSION_FILE_VARIABLE]

const notes = createNoteTaker((note) => {
  if (file) writeFileSync(file, JSON.stringify(note))
})

export default async function openCodeNotes() {
  return {
    'chat.message': async ({ sessionID }: { sessionID: string }) => notes.enter(sessionID),
    event: async ({ event }: { event: OpenCodeEvent }) => notes.read(event),
  }
}
