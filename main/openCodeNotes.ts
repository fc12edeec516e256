import { writeFileSync } from 'node:fs'
import { SESSION_FILE_VARIABLE } from '../renderer/contracts/wire/interfaceNote.ts'
import { createNoteTaker, type OpenCodeEvent, TOLD_BY_OPENCODE } from './opencode/noteTaker.ts'

type Interface = {
  event: { on(type: string, listener: (event: Pick<OpenCodeEvent, 'properties'>) => void): void }
  renderer?: { keyInput?: { on(type: 'paste', listener: () => void): void } }
  route: {
    readonly current: { params?: { sessionID?: string } }
    navigate(name: 'session', params: { sessionID: string }): void
  }
  state: {
    session: {
      get(id: string): { parentID?: string } | undefined
      permission(sessionId: string): readonly { id: string }[]
    }
  }
}

/**
 * OpenCode may reload its plugins, so the path of the session file is kept under this global key. The
 * environment variable that contained the path is removed: OpenCode may start copies of itself, which must
 * not use the same file.
 */
const TAKEN = Symbol.for('quorvane.session-file')
const taken = globalThis as Record<symbol, string | undefined>
const file = (taken[TAKEN] ??= process.env[SESSION_FILE_VARIABLE])
delete process.env[SESSION_FILE_VARIABLE]

/**
 * OpenCode's user interface loads this plugin, which records what OpenCode is doing, and in which session. A
 * plugin for OpenCode's server would make OpenCode wait for its packages, which takes minutes if the
 * registry can't be reached.
 */
export default {
  id: 'quorvane.notes',
  async tui({ event, renderer, route, state }: Interface): Promise<void> {
    function sessionInSight() {
      const shown = route.current.params?.sessionID
      let own = shown
      for (let id = shown; id; id = state.session.get(id)?.parentID) own = id
      return { shown, own }
    }
    const notes = createNoteTaker((note) => {
      if (file) writeFileSync(file, JSON.stringify(note))
    })
    for (const type of TOLD_BY_OPENCODE) {
      event.on(type, ({ properties }) => {
        ignoreErrors(() => {
          const { own } = sessionInSight()
          if (own) notes.enter(own)
          const { id, sessionID = '' } = properties
          const isAsked = () => state.session.permission(sessionID).some((question) => question.id === id)
          // Skip requests for permission that OpenCode approves itself, if it is configured to.
          if (type !== 'permission.asked' || isAsked()) notes.read({ type, properties })
        })
      })
    }
    // The view of a sub-agent's session has no input field, so a pasted message would be lost. Switch to the
    // main session, which still gets this event.
    renderer?.keyInput?.on('paste', () =>
      ignoreErrors(() => {
        const { shown, own } = sessionInSight()
        if (own && own !== shown) route.navigate('session', { sessionID: own })
      }),
    )
  },
}

/**
 * Ignores errors, such as those of a full disk or an unexpected version of OpenCode. If this plugin threw
 * them, OpenCode would lose later events, or the text that the user is pasting.
 */
function ignoreErrors(act: () => void): void {
  try {
    act()
  } catch {
    // Ignore errors, because OpenCode also works without this plugin.
  }
}
