import { execFileSync } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect } from 'vitest'
import {
  procedureDescriptor,
  type ProcedurePayload,
  type ProcedureResult,
} from '../../renderer/contracts/procedures/catalogue.ts'
import type { RoutedProcedureName } from '../../renderer/contracts/procedures/routes.ts'
import { clearFolder } from '../testing/clearFolder.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'
import { trustAllFolders } from '../testing/trustFolders.ts'

/** A real folder for tests, usually with a repository. */
export type TestFolder = {
  path: string
  location: { kind: 'posix'; path: string }
  write(files: Record<string, string>): void
  read(path: string): string | undefined
  git(...args: string[]): string
}

trustAllFolders()

const made: string[] = []
let parent: string | undefined

/** Returns a new folder. All are in one parent, because deleted worktrees are kept beside their place. */
function newFolder(): string {
  if (!parent || !existsSync(parent)) {
    parent = realpathSync(mkdtempSync(join(tmpdir(), 'quorvane-git-')))
    made.push(parent)
  }
  return mkdtempSync(join(parent, 'folder-'))
}

export function testFolder(path = newFolder()): TestFolder {
  made.push(path)
  return {
    path,
    location: { kind: 'posix', path },
    write(files) {
      for (const [name, text] of Object.entries(files)) {
        mkdirSync(dirname(join(path, name)), { recursive: true })
        writeFileSync(join(path, name), text)
      }
    },
    read: (name) => (existsSync(join(path, name)) ? readFileSync(join(path, name), 'utf8') : undefined),
    git: (...args) =>
      execFileSync('git', args, { cwd: path, encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] }),
  }
}

let emptyRepository: string | undefined

/**
 * Creates an empty repository. Only the first one is made by Git, and all others are copies of it, because
 * starting Git takes most of these tests' time.
 */
function initRepository(folder: TestFolder): void {
  const place = join(folder.path, '.git')
  if (emptyRepository && existsSync(emptyRepository)) {
    cpSync(emptyRepository, place, { recursive: true })
    return
  }
  folder.git('init', '--quiet', '--initial-branch=main')
  folder.git('config', 'user.name', 'Test')
  folder.git('config', 'user.email', 'test@example.com')
  const template = testFolder().path
  cpSync(place, template, { recursive: true })
  emptyRepository = template
}

/** Creates a repository on the branch main, and commits the given files. */
export function testRepository(files: Record<string, string> = {}): TestFolder {
  const folder = testFolder()
  initRepository(folder)
  if (Object.keys(files).length > 0) {
    folder.write(files)
    folder.git('add', '--all')
    folder.git('commit', '--quiet', '--message=first')
  }
  return folder
}

/**
 * Starts one host for all tests of a file. Afterwards, stops it and deletes the folders
 * that the tests have created.
 */
export function hostForFolders() {
  let host: TestHost
  beforeAll(async () => {
    host = await startTestHost()
  })
  afterAll(async () => {
    await host.stop()
    for (const path of made.splice(0)) clearFolder(path)
  })
  return { host: () => host, call: typedCalls(() => host) }
}

/** Calls the host's procedures with types, and checks that the results match the contract. */
function typedCalls(host: () => TestHost) {
  return async function call<Name extends RoutedProcedureName>(
    name: Name,
    payload: ProcedurePayload<Name>,
  ): Promise<ProcedureResult<Name>> {
    const result = await host().client.call<unknown>(name, payload)
    const { resultSchema } = procedureDescriptor(name)!
    if (result !== undefined) expect(resultSchema?.safeParse(result).error).toBeUndefined()
    return result as ProcedureResult<Name>
  }
}
