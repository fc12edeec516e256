import { existsSync, realpathSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { findExecutable } from '../agents/findExecutable.ts'
import { isProgramAllowed } from '../git/repositoryPrograms.ts'

export type ServerProgram = {
  command: string
  args: string[]
  /** What the server is told with the greeting. */
  options?: object
}

export type FoundServers = {
  /** Those that may start, the best first. */
  programs: ServerProgram[]
  /** Programs of the project that wait until the user has allowed them. */
  held: string[]
}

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

/**
 * The language servers that are installed. Some run code that comes with the project, which may be a clone that the user has
 * only just begun to read.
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

/** It builds the project: build scripts and macros run, and whatever `.cargo/config.toml` and `rust-toolchain.toml` name. */
async function askForCargo(programs: ServerProgram[], root: string): Promise<FoundServers> {
  const command = 'cargo check'
  return (await isProgramAllowed(root, command)) ? { programs, held: [] } : { programs: [], held: [command] }
}

/** `typescript-language-server` has no compiler of its own, and would take the project's before the user's. */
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
  const isAllowed = await isProgramAllowed(root, name)
  const compiler = isAllowed ? ofProject : findOwnCompiler(server.command, path)
  return {
    programs: programs.flatMap((program) => {
      if (isWithout(program)) return program
      return compiler ? { ...program, options: { tsserver: { path: compiler } } } : []
    }),
    held: isAllowed ? [] : [name],
  }
}

const COMPILER = 'typescript/lib/tsserver.js'

/** Where the server looks, too. */
function findAbove(root: string): string | undefined {
  for (const folder of ['node_modules', '.vscode/pnpify', '.yarn/sdks'])
    for (let place = root; ; place = dirname(place)) {
      const file = join(place, folder, COMPILER)
      if (existsSync(file)) return file
      if (dirname(place) === place) break
    }
  return undefined
}

/** One that lacks its package's description would be passed over for the project's. */
function findOwnCompiler(server: string, path: string): string | undefined {
  const places = [server, findExecutable('tsserver', path), findExecutable('tsc', path)].flatMap((program) =>
    program
      ? [
          // Beside the server, in the package that the command belongs to, and below the commands on Windows.
          join(dirname(realpathSync(program)), '../..', COMPILER),
          join(dirname(realpathSync(program)), '../lib/tsserver.js'),
          join(dirname(program), 'node_modules', COMPILER),
        ]
      : [],
  )
  return places.find((file) => existsSync(file) && existsSync(join(dirname(file), '../package.json')))
}
