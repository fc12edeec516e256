/*
 * Connects Monaco's completion, hover, definition and signature help to one language server, and
 * shows its diagnostics as markers. A provider sends the cursor's position through the transport
 * and converts the answer with the functions of lspAnswers. Monaco selects providers by language,
 * not by folder, so isOurs keeps each server to the files of its own root. Diagnostics arrive
 * without a request, through the transport's onMessage.
 */
import { type CancellationToken, editor, languages, type Position, Range, Uri } from 'monaco-editor/editor'
import { fileUriForLocationPath } from '../editor/fileUris.ts'
import {
  type CompletionAnswer,
  type Diagnostic,
  toHover,
  toLocations,
  toMarker,
  toSignatureHelp,
  toSuggestions,
} from './lspAnswers.ts'
import type { RegisterProviders } from './LspSessionManager.ts'
import { editorLanguagesForServer } from './serverLanguages.ts'

/** Registers the features of a language server for the files in one root folder. */
export const registerLspProviders: RegisterProviders = (transport, serverLanguage, location) => {
  // Ends with exactly one slash, so that the root /app doesn't also match files in /app2.
  const root = `${Uri.parse(fileUriForLocationPath(location, '')).toString().replace(/\/$/, '')}/`
  const isOurs = (model: editor.ITextModel) => !model.isDisposed() && model.uri.toString().startsWith(root)

  function provider<Answer, Result>(
    method: string,
    convert: (answer: Answer, model: editor.ITextModel, position: Position) => Result,
  ) {
    return async (model: editor.ITextModel, position: Position, token: CancellationToken) => {
      // Checked before the request and again after it, because the model may be disposed or the
      // request cancelled while the server works.
      const isWanted = () => isOurs(model) && !token.isCancellationRequested
      if (!isWanted()) return undefined
      const answer = await transport.request<Answer>(`textDocument/${method}`, {
        textDocument: { uri: model.uri.toString() },
        position: { line: position.lineNumber - 1, character: position.column - 1 },
      })
      return answer && isWanted() ? convert(answer, model, position) : undefined
    }
  }
  const complete = provider('completion', (answer: CompletionAnswer, model, position) => {
    // The word ends at the cursor. If "con" starts at column 6 and the cursor is at column 9, the
    // range is 6 to 9.
    const { startColumn, endColumn } = model.getWordUntilPosition(position)
    return {
      suggestions: toSuggestions(
        answer,
        new Range(position.lineNumber, startColumn, position.lineNumber, endColumn),
      ),
    }
  })

  transport.onMessage = (message) => {
    const { method, params } = message as {
      method?: string
      params: { uri: string; diagnostics: Diagnostic[] }
    }
    // Diagnostics of files without a model are dropped. For the others, the new list replaces all
    // former markers of the owner 'lsp'.
    const model = method === 'textDocument/publishDiagnostics' ? editor.getModel(Uri.parse(params.uri)) : null
    if (model && isOurs(model)) editor.setModelMarkers(model, 'lsp', params.diagnostics.map(toMarker))
  }
  const selector = editorLanguagesForServer(serverLanguage)
  const registrations = [
    languages.registerCompletionItemProvider(selector, {
      triggerCharacters: ['.', '/', '<', '"', "'", '@', '#'],
      // Leaves out the context, because the shared function expects the token as its third
      // argument.
      provideCompletionItems: (model, position, _context, token) => complete(model, position, token),
    }),
    languages.registerHoverProvider(selector, { provideHover: provider('hover', toHover) }),
    languages.registerDefinitionProvider(selector, {
      provideDefinition: provider('definition', toLocations),
    }),
    languages.registerSignatureHelpProvider(selector, {
      signatureHelpTriggerCharacters: ['(', ','],
      provideSignatureHelp: provider('signatureHelp', toSignatureHelp),
    }),
  ]
  return {
    dispose() {
      for (const registration of registrations) registration.dispose()
      // Nothing would update these markers any more. The project's other servers use the same
      // owner, so the language check leaves theirs in place.
      for (const model of editor.getModels())
        if (isOurs(model) && selector.includes(model.getLanguageId()))
          editor.setModelMarkers(model, 'lsp', [])
    },
  }
}
