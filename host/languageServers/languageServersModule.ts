import { pathToFileURL } from 'node:url'
import * as z from 'zod'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { LanguageServerEvent } from '../../renderer/contracts/records/projects/languageServerEvent.ts'
import { withFolderChecks } from '../files/knownFolders.ts'
import { isInside } from '../files/projectPath.ts'
import type { FileChange } from '../git/watchCheckout.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import type { ServerConnection } from './connectServer.ts'
import { findServers, type ServerProgram } from './serverPrograms.ts'

const MAX_RESTARTS = 3

const MessageSchema = z.object({ id: z.unknown().optional(), method: z.string(), params: z.looseObject({}) })

/** Collects changes for this long, because a checkout writes many files at once. */
const GATHER_MS = 200
/** How the language server protocol numbers the kinds of file changes. */
const CHANGES = { created: 1, changed: 2, deleted: 3 } as const

type Session = { root: string; stop: AbortController; server?: ServerConnection | undefined }

/**
 * The language servers of the file editor. Each session has one program, which is restarted when it fails.
 */
export function createLanguageServersModule(host: HostContext): HostModule {
  const sessions = new Map<string, Session>()
  // Messages of language servers aren't sent as numbered events, because those are stored, and every paired
  // client gets them.
  const tell = (value: LanguageServerEvent) =>
    host.signals.notifyWindows({ name: 'onLanguageServerEvent', value })

  /**
   * Files that were changed by agents, git and other programs. The host reports these to the language
   * servers, because the editor only reports its open files.
   */
  const written = new Map<string, FileChange>()
  let gathering: NodeJS.Timeout | undefined
  const stopListening = host.signals.onFileWritten(({ path, how }) => {
    if (sessions.size === 0) return
    // A new file is reported twice, the second time as changed. Keep it as created.
    if (how !== 'changed' || written.get(path) !== 'created') written.set(path, how)
    gathering ??= setTimeout(tellWritten, GATHER_MS).unref()
  })
  function tellWritten(): void {
    const files = [...written]
    written.clear()
    gathering = undefined
    for (const { root, server } of sessions.values()) {
      const changes = files
        .filter(([path]) => isInside(root, path))
        .map(([path, how]) => ({ uri: pathToFileURL(path).href, type: CHANGES[how] }))
      if (server && changes.length > 0)
        ignoreFailure(server.notify('workspace/didChangeWatchedFiles', { changes }))
    }
  }

  function stop(sessionId: string): void {
    sessions.get(sessionId)?.stop.abort()
    sessions.delete(sessionId)
  }

  async function start(sessionId: string, programs: ServerProgram[], root: string): Promise<void> {
    // A window that was reloaded hasn't stopped its previous language server, so stop that now.
    stop(sessionId)
    const session: Session = { root, stop: new AbortController() }
    sessions.set(sessionId, session)
    const { signal } = session.stop
    const { connectServer } = await import('./connectServer.ts')
    const onMessage = (message: object) => tell({ type: 'lsp-message', sessionId, message })
    const report = (status: 'starting' | 'ready' | 'error') =>
      signal.aborted || tell({ type: 'lsp-status', sessionId, status })

    /**
     * Connects to the first installed server that works. One may fail, for instance because it needs an older
     * compiler.
     */
    async function connect(): Promise<ServerConnection> {
      const [program] = programs as [ServerProgram]
      try {
        return await connectServer({ program, root, onMessage, signal })
      } catch (error) {
        if (signal.aborted || programs.length === 1) throw error
        programs.shift()
        return connect()
      }
    }

    async function run(restartsLeft: number): Promise<void> {
      report('starting')
      session.server = await connect()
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
        `${programs[0]?.command} did not start: ${(error as Error).message}`,
      )
    })
  }

  return {
    procedures: [
      ...withFolderChecks(host, [
        procedure('lspStart', async ({ sessionId, projectLocation, languageId }) => {
          const root = locationHostPath(projectLocation)
          const { programs, held } = await findServers(languageId, host.agentPath, root)
          if (programs.length === 0 && held.length === 0)
            throw new HostError(
              422,
              'language_server_missing',
              `No language server for ${languageId} is installed.`,
            )
          // All programs that may start already can fail, for instance an outdated `tsc`. If others still
          // need the user's permission, don't report that as an error, because one of those may work.
          const isRunning =
            programs.length > 0 &&
            (await start(sessionId, programs, root).then(
              () => true,
              (error: unknown) => {
                if (held.length === 0) throw error
                return false
              },
            ))
          return { isRunning, ...(held.length > 0 && { heldPrograms: held }) }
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
    close() {
      stopListening()
      clearTimeout(gathering)
      for (const sessionId of sessions.keys()) stop(sessionId)
    },
  }
}
