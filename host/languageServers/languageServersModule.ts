import * as z from 'zod'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { LanguageServerEvent } from '../../renderer/contracts/records/projects/languageServerEvent.ts'
import { onKnownFolders } from '../files/knownFolders.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import type { ServerConnection } from './connectServer.ts'
import { findServerProgram, type ServerProgram } from './serverPrograms.ts'

const MAX_RESTARTS = 3

const MessageSchema = z.object({ id: z.unknown().optional(), method: z.string(), params: z.looseObject({}) })

type Session = { stop: AbortController; server?: ServerConnection | undefined }

/** The language servers of the file editor: one program for each session id, started again when it fails. */
export function createLanguageServersModule(host: HostContext): HostModule {
  const sessions = new Map<string, Session>()
  // Not among the numbered events: those are kept, and go to every paired client.
  const tell = (value: LanguageServerEvent) =>
    host.signals.tellWindows({ name: 'onLanguageServerEvent', value })

  function stop(sessionId: string): void {
    sessions.get(sessionId)?.stop.abort()
    sessions.delete(sessionId)
  }

  async function start(sessionId: string, program: ServerProgram, root: string): Promise<void> {
    // A window that was reloaded never stopped its server.
    stop(sessionId)
    const session: Session = { stop: new AbortController() }
    sessions.set(sessionId, session)
    const { signal } = session.stop
    const { connectServer } = await import('./connectServer.ts')
    const onMessage = (message: object) => tell({ type: 'lsp-message', sessionId, message })
    const report = (status: 'starting' | 'ready' | 'error') =>
      signal.aborted || tell({ type: 'lsp-status', sessionId, status })

    async function run(restartsLeft: number): Promise<void> {
      report('starting')
      session.server = await connectServer({ program, root, onMessage, signal })
      report('ready')
      session.server.ended
        .then(() => {
          session.server = undefined
          return restartsLeft > 0 ? run(restartsLeft - 1) : report('error')
        })
        .catch(() => report('error'))
    }
    await run(MAX_RESTARTS).catch((error: unknown) => {
      if (sessions.get(sessionId) === session) stop(sessionId)
      throw new HostError(
        422,
        'language_server_failed',
        `${program.command} did not start: ${(error as Error).message}`,
      )
    })
  }

  return {
    procedures: [
      ...onKnownFolders(host, [
        procedure('lspStart', ({ sessionId, projectLocation, languageId }) => {
          const program = findServerProgram(languageId, host.agentPath)
          if (!program)
            throw new HostError(
              422,
              'language_server_missing',
              `No language server for ${languageId} is installed.`,
            )
          return start(sessionId, program, locationHostPath(projectLocation))
        }),
      ]),
      procedure('lspStop', ({ sessionId }) => stop(sessionId)),
      procedure('lspSendMessage', ({ sessionId, message }) => {
        const { id, method, params } = MessageSchema.parse(message)
        const server = sessions.get(sessionId)?.server
        if (!server)
          throw new HostError(409, 'language_server_stopped', 'The language server is not running.')
        return id === undefined ? server.notify(method, params) : server.request(method, params)
      }),
    ],
    close: () => [...sessions.keys()].forEach(stop),
  }
}
