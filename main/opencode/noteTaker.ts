import type { InterfaceNote } from '../../renderer/contracts/wire/interfaceNote.ts'

export type OpenCodeEvent = {
  type: string
  properties: {
    id?: string
    requestID?: string
    sessionID?: string
    info?: { id: string; parentID?: string }
    status?: { type: string }
    error?: { name: string }
  }
}

export const TOLD_BY_OPENCODE = [
  'session.created',
  'session.status',
  'session.error',
  'permission.asked',
  'permission.replied',
  'question.asked',
  'question.replied',
  'question.rejected',
]

/**
 * Records which session the user has opened, and what OpenCode is doing in any session. Sub-agents have
 * separate sessions, whose events are ignored, except for their questions to the user.
 */
export function createNoteTaker(write: (note: InterfaceNote) => void) {
  const ofSubAgents = new Set<string>()
  const working = new Set<string>()
  const questions = new Set<string>()
  let session: string | undefined
  let written = ''
  let hasFailed = false
  return {
    /**
     * Call when the user opens a session. Doesn't reset the state, because the previous session may still be
     * working.
     */
    enter(sessionID: string): void {
      if (!ofSubAgents.has(sessionID)) session = sessionID
    },
    read({ type, properties: { id, requestID, sessionID = '', info, status, error } }: OpenCodeEvent): void {
      if (info?.parentID && type.startsWith('session.')) ofSubAgents.add(info.id)
      if (id && /^(permission|question)\.asked$/.test(type)) questions.add(id)
      else if (requestID && /^(permission|question)\.re(plied|jected)$/.test(type))
        questions.delete(requestID)
      else if (type === 'session.status' && status && !ofSubAgents.has(sessionID)) {
        session ??= sessionID
        if (status.type === 'idle') working.delete(sessionID)
        else {
          working.add(sessionID)
          hasFailed = false
        }
        // When the user stops a turn, OpenCode sends no event for its open questions, so forget them here.
        if (working.size === 0) questions.clear()
      } else if (type === 'session.error' && sessionID === session) {
        // OpenCode also reports an error when the user stops a turn, which isn't a failure.
        hasFailed = error?.name !== 'MessageAbortedError'
      } else return
      if (!session) return
      const atRest = hasFailed ? 'error' : 'done'
      const state = questions.size > 0 ? 'blocked' : working.size > 0 ? 'working' : atRest
      const note: InterfaceNote = { session_id: session, state }
      if (written === JSON.stringify(note)) return
      write(note)
      written = JSON.stringify(note)
    },
  }
}
