import type { IDisposable } from 'monaco-editor/editor'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { callHost } from '../../runtime/bridge.ts'
import { LspDocumentSync } from './LspDocumentSync.ts'
import { LspTransport } from './LspTransport.ts'
import { pageName } from './pageName.ts'
import { serverLanguageForPath } from './serverLanguages.ts'

export type RegisterProviders = (
  transport: LspTransport,
  serverLanguage: string,
  location: ProjectLocation,
) => IDisposable

type Attempt = {
  projectId: string
  /** The host's answer to the start request. Undefined until that request is sent. */
  started?: Promise<{ isRunning: boolean; heldPrograms?: string[] | undefined } | undefined>
  resources: IDisposable[]
  docSync?: LspDocumentSync
  /**
   * The project's own programs that the language server would like to run. Cleared once the user was asked
   * about them.
   */
  heldPrograms?: readonly string[] | undefined
  ready?: Promise<unknown>
}

const sessionIdOf = (projectId: string, languageId: string | undefined) =>
  `${projectId}:${languageId}:${pageName}`

/** Runs one language server for each project and language while an editor uses the project. */
export class LspSessionManager {
  readonly #registerProviders: RegisterProviders
  readonly #attempts = new Map<string, Attempt>()
  /**
   * The last stop request of each session. A new start waits for the host's answer to it. Otherwise, a late
   * stop request could end the new server.
   */
  readonly #stops = new Map<string, Promise<unknown>>()
  readonly #owners = new Set<{ projectId: string }>()

  constructor(registerProviders: RegisterProviders) {
    this.#registerProviders = registerProviders
  }

  /**
   * Starts the language server for a file if needed. Resolves to undefined if there is none or it doesn't
   * start; the editor works without it.
   */
  async ensureServer(
    projectId: string,
    location: ProjectLocation,
    path: string,
  ): Promise<LspDocumentSync | undefined> {
    const languageId = serverLanguageForPath(path)
    if (!languageId) return undefined
    const sessionId = sessionIdOf(projectId, languageId)
    const attempt = this.#attempts.get(sessionId) ?? { projectId, resources: [] }
    this.#attempts.set(sessionId, attempt)
    attempt.ready ??= this.#start(sessionId, attempt, location, languageId).catch(() =>
      this.#retire(sessionId, attempt),
    )
    await attempt.ready
    return this.getSession(projectId, path)
  }

  getSession(projectId: string, path: string): LspDocumentSync | undefined {
    return this.#attempts.get(sessionIdOf(projectId, serverLanguageForPath(path)))?.docSync
  }

  /**
   * Returns the project's programs that the language server may only run with the user's permission. Later
   * calls return none, so that the user is asked only once.
   */
  takeHeldPrograms(projectId: string, path: string): readonly string[] {
    const attempt = this.#attempts.get(sessionIdOf(projectId, serverLanguageForPath(path)))
    const held = attempt?.heldPrograms ?? []
    if (attempt) attempt.heldPrograms = undefined
    return held
  }

  /** Stops the language server for a file. It starts again when a file that needs it is opened. */
  stopServer(projectId: string, path: string): void {
    const sessionId = sessionIdOf(projectId, serverLanguageForPath(path))
    const attempt = this.#attempts.get(sessionId)
    if (attempt) this.#retire(sessionId, attempt)
  }

  /**
   * Keeps the project's servers running. Returns a function that releases them. They stop after the last
   * release.
   */
  retainProject(projectId: string): () => void {
    const owner = { projectId }
    this.#owners.add(owner)
    return () => {
      this.#owners.delete(owner)
      if ([...this.#owners].some((other) => other.projectId === projectId)) return
      for (const [sessionId, attempt] of this.#attempts)
        if (attempt.projectId === projectId) this.#retire(sessionId, attempt)
    }
  }

  stopAll(): void {
    for (const [sessionId, attempt] of this.#attempts) this.#retire(sessionId, attempt)
  }

  async #start(
    sessionId: string,
    attempt: Attempt,
    projectLocation: ProjectLocation,
    languageId: string,
  ): Promise<void> {
    await this.#stops.get(sessionId)
    if (this.#attempts.get(sessionId) !== attempt) return
    const transport = new LspTransport(sessionId)
    attempt.resources.push(transport)
    transport.onStatus = (status) => {
      if (status === 'starting') attempt.docSync?.suspend()
      else if (status === 'ready') attempt.docSync?.resume()
      else this.#retire(sessionId, attempt)
    }
    attempt.started = callHost('lspStart', { sessionId, projectLocation, languageId })
    const answer = await attempt.started
    if (this.#attempts.get(sessionId) !== attempt) return
    attempt.heldPrograms = answer?.heldPrograms
    if (answer?.isRunning === false) return
    attempt.docSync = new LspDocumentSync(transport)
    attempt.resources.push(attempt.docSync, this.#registerProviders(transport, languageId, projectLocation))
  }

  #retire(sessionId: string, attempt: Attempt): void {
    if (this.#attempts.get(sessionId) !== attempt) return
    this.#attempts.delete(sessionId)
    for (const resource of attempt.resources) resource.dispose()
    if (!attempt.started) return
    // Start and stop requests may arrive in a different order, so only send the stop after the start was
    // answered.
    const stop = () => callHost('lspStop', { sessionId }).catch(() => undefined)
    this.#stops.set(sessionId, attempt.started.then(stop, stop))
  }
}
