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
 * A global key for the path of the session file. OpenCode may load this plugin again after the environment
 * variable with that path was removed. The variable must be removed, because OpenCode may start copies of
 * itself, which must not write to the same file.
 */
const TAKEN = Symbol.for('quorvane.session-file')
const taken = globalThis as Record<symbol, string | undefined>
const file = (taken[TAKEN] ??= process.env[SESSION_FILE_VARIABLE])
delete process.env[SESSION_FILE_VARIABLE]

/**
 * Records what OpenCode is doing, and in which session. This plugin is for OpenCode's user interface, because
 * a plugin for its server would make it wait for packages. That takes minutes if the registry can't be
 * reached.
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
          // Skip requests for permission that OpenCode has approved itself. The session only lists those that
          // the user must answer.
          if (type !== 'permission.asked' || isAsked()) notes.read({ type, properties })
        })
      })
    }
    // The view of a sub-agent's session has no input field, so pasted text would be lost. Switch to the main
    // session, whose input field then receives the text.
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
