import { findExecutable } from '../agents/findExecutable.ts'

export type ServerProgram = { command: string; args: string[] }

/** The user's own programs, the best first. */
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

/** Those that are installed. */
export function findServerPrograms(languageId: string, path: string): ServerProgram[] {
  return (PROGRAMS.get(languageId) ?? []).flatMap((line) => {
    const [name = '', ...args] = line.split(' ')
    const command = findExecutable(name, path)
    return command ? { command, args } : []
  })
}
