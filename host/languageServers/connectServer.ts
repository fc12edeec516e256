import { basename } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { createMessageConnection, StreamMessageReader, StreamMessageWriter } from 'vscode-jsonrpc/node'
import { requireReachableFolder } from '../files/silentFolders.ts'
import { endGroup, endWithHost, OWN_GROUP } from '../processGroup.ts'
import { spawnProgram } from '../spawnProgram.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'
import type { ServerProgram } from './serverPrograms.ts'

const MAX_ANSWER_MS = 60_000
/**
 * The pause after the last change before all open files are checked again. A change may cause errors in other
 * files, but the user doesn't look at those while typing.
 */
const ASK_ALL_AFTER_MS = 500
const PUBLISH_DIAGNOSTICS = 'textDocument/publishDiagnostics'

const CLIENT_CAPABILITIES = {
  textDocument: {
    synchronization: { didSave: true },
    completion: { completionItem: { snippetSupport: true, documentationFormat: ['markdown', 'plaintext'] } },
    hover: { contentFormat: ['markdown', 'plaintext'] },
    definition: { linkSupport: true },
    signatureHelp: { signatureInformation: { documentationFormat: ['markdown', 'plaintext'] } },
    publishDiagnostics: {},
  },
}

export type ServerConnection = {
  request(method: string, params: object): Promise<unknown>
  notify(method: string, params: object): Promise<void>
  /** Resolves when the program has exited, for whatever reason. */
  ended: Promise<void>
  end(): void
}

type Options = {
  program: ServerProgram
  root: string
  onMessage: (message: object) => void
  signal: AbortSignal
}

/** Starts a language server, and completes the protocol's handshake. */
export async function connectServer({
  program,
  root,
  onMessage,
  signal,
}: Options): Promise<ServerConnection> {
  await requireReachableFolder(root)
  signal.throwIfAborted()
  const child = spawnProgram(program.command, program.args, {
    ...OWN_GROUP,
    cwd: root,
    env: userEnvironment(),
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
  })
  endWithHost(child)
  // Ignore write errors: a server that has exited is handled by its exit event.
  child.stdin.on('error', () => undefined)
  const connection = createMessageConnection(
    new StreamMessageReader(child.stdout),
    new StreamMessageWriter(child.stdin),
  )
  const end = () => {
    signal.removeEventListener('abort', end)
    connection.dispose()
    endGroup(child)
  }
  signal.addEventListener('abort', end)
  const ended = new Promise<void>((resolve) =>
    child.once('error', () => resolve()).once('exit', () => resolve()),
  ).then(end)

  async function request(method: string, params: object): Promise<unknown> {
    const answer = connection.sendRequest(method, params)
    const answered = new AbortController()
    const tooLate = wait(MAX_ANSWER_MS, undefined, answered).then(() =>
      Promise.reject(new Error(`No answer to ${method}.`)),
    )
    return Promise.race([tooLate, answer]).finally(() => answered.abort())
  }
  const publish = (params: unknown) => onMessage({ jsonrpc: '2.0', method: PUBLISH_DIAGNOSTICS, params })
  /** Files for which the server reports diagnostics without being asked. */
  const toldOf = new Set<string>()
  connection.onNotification(PUBLISH_DIAGNOSTICS, (params: { uri: string }) => {
    toldOf.add(sameFor(params.uri))
    publish(params)
  })
  // The editor has no settings for language servers, and carries out none of their requests, so answer null.
  connection.onRequest((method, params) =>
    method === 'workspace/configuration' ? (params as { items: unknown[] }).items.map(() => null) : null,
  )
  connection.listen()

  const rootUri = pathToFileURL(root).href
  const workspaceFolders = [{ uri: rootUri, name: basename(root) }]
  let mustBeAsked: boolean
  try {
    const greeting = {
      processId: process.pid,
      rootUri,
      workspaceFolders,
      capabilities: CLIENT_CAPABILITIES,
      initializationOptions: program.options,
    }
    const answer = (await request('initialize', greeting)) as {
      capabilities?: { diagnosticProvider?: unknown }
    }
    mustBeAsked = Boolean(answer.capabilities?.diagnosticProvider)
    await connection.sendNotification('initialized', {})
  } catch (error) {
    end()
    throw error
  }

  /**
   * The latest request for each file's diagnostics. Answers to earlier requests are ignored. The host sends
   * these requests because some servers report diagnostics only when asked, and the editor never asks.
   * Servers that also report them by themselves are not asked, because their answers contain less:
   * rust-analyzer leaves out the compiler's messages.
   */
  const questions = new Map<string, Promise<unknown>>()
  function askForDiagnostics(uri: string): void {
    if (toldOf.has(sameFor(uri))) return
    const question = request('textDocument/diagnostic', { textDocument: { uri } }).catch(() => undefined)
    questions.set(uri, question)
    void question.then((report) => {
      if (questions.get(uri) !== question) return
      questions.delete(uri)
      const diagnostics = (report as { items?: unknown } | null | undefined)?.items
      if (diagnostics && !toldOf.has(sameFor(uri))) publish({ uri, diagnostics })
    })
  }

  const openFiles = new Set<string>()
  let askingAll: NodeJS.Timeout | undefined
  function askForAll(): void {
    clearTimeout(askingAll)
    askingAll = setTimeout(() => openFiles.forEach(askForDiagnostics), ASK_ALL_AFTER_MS).unref()
  }

  async function notify(method: string, params: object): Promise<void> {
    await connection.sendNotification(method, params)
    const uri = (params as { textDocument?: { uri?: string } }).textDocument?.uri
    if (uri && method === 'textDocument/didOpen') openFiles.add(uri)
    if (uri && method === 'textDocument/didClose') openFiles.delete(uri)
    if (!mustBeAsked) return
    if (uri && openFiles.has(uri)) askForDiagnostics(uri)
    askForAll()
  }
  return { request, notify, ended, end }
}

/** Normalizes a URI for comparison, because each server encodes special characters in its own way. */
const sameFor = (uri: string) => decodeURIComponent(uri).toLowerCase()
