/*
 * Mirrors editor models to a language server as didOpen, didChange, didSave and didClose
 * notifications, with one binding for each model URI. Binding a model opens it on the server,
 * edits then send the whole text with a higher version, and disposing the model closes it. While
 * suspended, nothing is sent, but bindings and saves are still tracked, so that resume can open
 * the files again with their current text.
 */
import type { editor, IDisposable } from 'monaco-editor/editor'
import type { LspTransport } from './LspTransport.ts'
import { lspLanguageIdForPath } from './serverLanguages.ts'

export type SyncedModel = Pick<editor.ITextModel, 'uri' | 'getValue' | 'onDidChangeContent' | 'onWillDispose'>

type Binding = {
  model: SyncedModel
  path: string
  version: number
  listeners: IDisposable[]
  /**
   * The text of the last save made while suspended.
   */
  pendingSave?: string | undefined
}

/**
 * Keeps a language server's copies of the open files in sync with the editor, even if the server restarts.
 */
export class LspDocumentSync {
  readonly #transport: Pick<LspTransport, 'notify'>
  readonly #bindings = new Map<string, Binding>()
  #isSuspended = false

  constructor(transport: Pick<LspTransport, 'notify'>) {
    this.#transport = transport
  }

  bindModel(model: SyncedModel, path: string): void {
    const uri = model.uri.toString()
    if (this.#bindings.get(uri)?.model === model) return
    // The former model's listeners must go first. Otherwise, its disposal would close the new
    // binding, which has the same URI.
    this.#close(uri)
    const changed = () => {
      binding.version += 1
      this.#tell('didChange', {
        textDocument: { uri, version: binding.version },
        contentChanges: [{ text: model.getValue() }],
      })
    }
    const listeners = [model.onDidChangeContent(changed), model.onWillDispose(() => this.#close(uri))]
    const binding: Binding = { model, path, version: 1, listeners }
    this.#bindings.set(uri, binding)
    this.#open(uri, binding)
  }

  didSave(path: string, text: string): void {
    for (const [uri, binding] of this.#bindings) {
      if (binding.path !== path) continue
      binding.pendingSave = this.#isSuspended ? text : undefined
      this.#tell('didSave', { textDocument: { uri }, text })
    }
  }

  /** Call this when the language server restarts, because it has lost its copies of the open files. */
  suspend(): void {
    this.#isSuspended = true
  }

  resume(): void {
    if (!this.#isSuspended) return
    this.#isSuspended = false
    for (const [uri, binding] of this.#bindings) this.#open(uri, binding)
    // Needs a second pass, so that all files are open before a save is sent. As the sync is active
    // again, didSave also clears pendingSave.
    for (const { path, pendingSave } of this.#bindings.values()) {
      if (pendingSave !== undefined) this.didSave(path, pendingSave)
    }
  }

  dispose(): void {
    // Makes the closes below silent: they remove the listeners, but send no didClose.
    this.suspend()
    for (const uri of this.#bindings.keys()) this.#close(uri)
  }

  #open(uri: string, binding: Binding): void {
    binding.version = 1
    const languageId = lspLanguageIdForPath(binding.path)
    this.#tell('didOpen', { textDocument: { uri, languageId, version: 1, text: binding.model.getValue() } })
  }

  #close(uri: string): void {
    for (const listener of this.#bindings.get(uri)?.listeners ?? []) listener.dispose()
    if (this.#bindings.delete(uri)) this.#tell('didClose', { textDocument: { uri } })
  }

  #tell(what: string, params: object): void {
    if (!this.#isSuspended) this.#transport.notify(`textDocument/${what}`, params)
  }
}
