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

/** OpenCode may load its plugins anew. Programs that it opens must not find the variable: some are OpenCode. */
const TAKEN = Symbol.for('quorvane.session-file')
const taken = globalThis as Record<symbol, string | undefined>
const file = (taken[TAKEN] ??= process.env[SESSION_FILE_VARIABLE])
delete process.env[SESSION_FILE_VARIABLE]

/**
 * Loaded by OpenCode's own interface: writes down what that does, and in which session. A plugin of the server behind it would
 * have OpenCode wait for its packages, which takes minutes where their registry is out of reach.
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
        withoutHarm(() => {
          const { own } = sessionInSight()
          if (own) notes.enter(own)
          const { id, sessionID = '' } = properties
          const isAsked = () => state.session.permission(sessionID).some((question) => question.id === id)
          // It may be set to say yes by itself.
          if (type !== 'permission.asked' || isAsked()) notes.read({ type, properties })
        })
      })
    }
    // A sub-agent's session has no field, and a message would be lost. The one that comes in sight takes it in the same moment.
    renderer?.keyInput?.on('paste', () =>
      withoutHarm(() => {
        const { shown, own } = sessionInSight()
        if (own && own !== shown) route.navigate('session', { sessionID: own })
      }),
    )
  },
}

/** The disk may be full, or another OpenCode know other things. It would lose the events behind this one, or what is pasted. */
function withoutHarm(act: () => void): void {
  try {
    act()
  } catch {
    // It works all the same.
  }
}
