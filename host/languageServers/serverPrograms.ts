import { findExecutable } from '../agents/findExecutable.ts'

export type ServerProgram = { command: string; args: string[] }

/** The user's own programs, the first that is installed. */
const PROGRAMS = new Map([
  // The compiler is a server itself from version 7 on.
  ['typescript', ['typescript-language-server --stdio', 'tsc --lsp --stdio']],
  ['python', ['pyright-langserver --stdio']],
  ['json', ['vscode-json-language-server --stdio']],
  ['css', ['vscode-css-language-server --stdio']],
  ['html', ['vscode-html-language-server --stdio']],
  ['go', ['gopls']],
  ['rust', ['rust-analyzer']],
])

export function findServerProgram(languageId: string, path: string): ServerProgram | undefined {
  const [first] = (PROGRAMS.get(languageId) ?? []).flatMap((line) => {
    const [name = '', ...args] = line.split(' ')
    const command = findExecutable(name, path)
    return command ? { command, args } : []
  })
  return first
}
