import { existsSync, realpathSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { findExecutable } from '../agents/findExecutable.ts'
import { placeIfTrusted } from '../trust/trustedPlace.ts'

export type ServerProgram = {
  command: string
  args: string[]
  /** Options for the server, sent with the handshake. */
  options?: object
}

export type FoundServers = {
  /** The language servers that may start, best first. */
  programs: ServerProgram[]
  /** Programs of the project that don't run until the user trusts its files. */
  held: string[]
}

/** The language servers to look for, best first. */
const PROGRAMS = new Map([
  // From version 7 on, the compiler is also a language server.
  ['typescript', ['typescript-language-server --stdio', 'tsc --lsp --stdio']],
  ['python', ['pyright-langserver --stdio']],
  ['json', ['vscode-json-language-server --stdio']],
  ['css', ['vscode-css-language-server --stdio']],
  ['html', ['vscode-html-language-server --stdio']],
  ['go', ['gopls']],
  ['rust', ['rust-analyzer']],
])

/**
 * Finds the installed language servers. Some run code from the project, so the user has to trust its files
 * first.
 */
export async function findServers(languageId: string, path: string, root: string): Promise<FoundServers> {
  const programs = (PROGRAMS.get(languageId) ?? []).flatMap((line): ServerProgram[] => {
    const [name = '', ...args] = line.split(' ')
    const command = findExecutable(name, path)
    return command ? [{ command, args }] : []
  })
  if (languageId === 'rust' && programs.length > 0) return askForCargo(programs, root)
  return languageId === 'typescript' ? chooseTypeScript(programs, path, root) : { programs, held: [] }
}

/**
 * Holds rust-analyzer back until the user trusts the project's files, because it builds the project. That runs build
 * scripts, macros, and the programs named in `.cargo/config.toml` and `rust-toolchain.toml`.
 */
async function askForCargo(programs: ServerProgram[], root: string): Promise<FoundServers> {
  const command = 'cargo check'
  return (await placeIfTrusted(root)) ? { programs, held: [] } : { programs: [], held: [command] }
}

/**
 * Selects the compiler for `typescript-language-server`, which has none of its own: the project's if the user
 * trusts its files, or else the user's own.
 */
async function chooseTypeScript(
  programs: ServerProgram[],
  path: string,
  root: string,
): Promise<FoundServers> {
  const isWithout = ({ args }: ServerProgram) => args.includes('--lsp')
  const ofProject = findAbove(root)
  const server = programs.find((program) => !isWithout(program))
  if (!server || !ofProject) return { programs, held: [] }
  const name = relative(root, ofProject).replaceAll('\\', '/')
  const isTrusted = (await placeIfTrusted(root)) !== undefined
  const compiler = isTrusted ? ofProject : findOwnCompiler(server.command, path)
  return {
    programs: programs.flatMap((program) => {
      if (isWithout(program)) return program
      return compiler ? { ...program, options: { tsserver: { path: compiler } } } : []
    }),
    held: isTrusted ? [] : [name],
  }
}

const COMPILER = 'typescript/lib/tsserver.js'

/** Finds the project's TypeScript compiler in the same places as the language server does. */
function findAbove(root: string): string | undefined {
  for (const folder of ['node_modules', '.vscode/pnpify', '.yarn/sdks'])
    for (let place = root; ; place = dirname(place)) {
      const file = join(place, folder, COMPILER)
      if (existsSync(file)) return file
      if (dirname(place) === place) break
    }
  return undefined
}

/**
 * Finds a TypeScript compiler outside the project. Skips those without a package.json, because the language
 * server would then use the project's own compiler.
 */
function findOwnCompiler(server: string, path: string): string | undefined {
  const places = [server, findExecutable('tsserver', path), findExecutable('tsc', path)].flatMap((program) =>
    program
      ? [
          // The compiler's package may be installed next to the language server's, or be the one that
          // contains the command itself. On Windows, packages are in a folder next to the commands.
          join(dirname(realpathSync(program)), '../..', COMPILER),
          join(dirname(realpathSync(program)), '../lib/tsserver.js'),
          join(dirname(program), 'node_modules', COMPILER),
        ]
      : [],
  )
  return places.find((file) => existsSync(file) && existsSync(join(dirname(file), '../package.json')))
}
