import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { clearFolder } from '../../host/testing/clearFolder.ts'

/**
 * A simulated machine: the folders of one test's data. They include a home folder, so that tests never change the
 * user's own. Node.js programs with its `env` can't open the folders of other places.
 */
export type Place = {
  folder: string
  home: string
  dataDir: string
  /**
   * The folder for the test's own programs. It comes first on the host's PATH, and is the only one in which
   * the host looks for agents.
   */
  bin: string
  env: NodeJS.ProcessEnv
}

export type Checkout = {
  path: string
  git(...args: string[]): string
  read(file: string): string
  write(files: Record<string, string | Uint8Array>): void
  /** Writes the files and commits all changes. */
  commit(message: string, files?: Record<string, string | Uint8Array>): void
}

const inUse = new Set<string>()
// Remove the folders when the process exits, because an interrupted run skips its own clean-up.
process.once('exit', () => inUse.forEach((folder) => removePlace({ folder })))

const separateDisks = fileURLToPath(new URL('separateDisks.cjs', import.meta.url))

export function emptyPlace({ hostname }: { hostname?: string } = {}): Place {
  const folders = join(realpathSync(tmpdir()), 'quorvane-machine-')
  const folder = mkdtempSync(folders)
  inUse.add(folder)
  const program = join(folder, 'machine.cjs')
  const machine = JSON.stringify({ folder, folders, hostname })
  writeFileSync(program, `require(${JSON.stringify(separateDisks)})(${machine})`)
  const home = join(folder, 'home')
  const bin = join(folder, 'bin')
  for (const path of [home, bin]) mkdirSync(path)
  const inherited = Object.entries(process.env).filter(
    ([name]) => !/^(GIT_|XDG_|NODE_|VITEST|npm_)/.test(name),
  )
  const env = {
    ...Object.fromEntries(inherited),
    // The practice agent accepts messages at any time, as Claude does.
    PRACTICE_STEERING: 'claude',
    HOME: home,
    USERPROFILE: home,
    PATH: `${bin}${delimiter}${process.env.PATH}`,
    NODE_OPTIONS: `--require=${program}`,
  }
  return { folder, home, bin, dataDir: join(folder, 'data'), env }
}

export function removePlace({ folder }: Pick<Place, 'folder'>): void {
  inUse.delete(folder)
  clearFolder(folder)
}

export function checkoutAt({ env }: Place, path: string): Checkout {
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: path, env, encoding: 'utf8', stdio: 'pipe' })
  const write = (files: Record<string, string | Uint8Array>) => {
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(dirname(join(path, name)), { recursive: true })
      writeFileSync(join(path, name), text)
    }
  }
  return {
    path,
    git,
    write,
    read: (file) => readFileSync(join(path, file), 'utf8'),
    commit(message, files = {}) {
      write(files)
      git('add', '--all')
      git('commit', '--message', message)
    },
  }
}
