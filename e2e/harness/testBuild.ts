import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { newestSharedFolder, sharedFolder } from './sharedFolder.ts'

export const ROOT = fileURLToPath(new URL('../..', import.meta.url))
export const SHELVES = join(ROOT, '.cache', 'e2e')

export type TestBuild = { clientDir: string; hostDir: string }

const TOOLING = [
  'package-lock.json',
  'vite.config.ts',
  'bin',
  'e2e/harness/buildPart.mjs',
  'e2e/harness/testBuild.ts',
]
const SOURCES = {
  client: ['renderer', 'locales', ...TOOLING],
  host: [
    'host',
    'main',
    'desktop',
    'renderer/contracts',
    'e2e/harness/hostProgram.ts',
    'e2e/world/hostModules',
    ...TOOLING,
  ],
}

let build: Promise<TestBuild> | undefined

/** Builds the product once, as it is at the first call. Later edits and other runs don't affect it. */
export function testBuild(): Promise<TestBuild> {
  const given = process.env.QUORVANE_TEST_BUILD
  return (build ??= given
    ? Promise.resolve(JSON.parse(given) as TestBuild)
    : Promise.all([part('client'), part('host')]).then(([clientDir, hostDir]) => ({ clientDir, hostDir })))
}

/** Vitest's global set-up: builds once for all workers. */
export async function setup(): Promise<void> {
  process.env.QUORVANE_TEST_BUILD = JSON.stringify(await testBuild())
}

async function part(name: keyof typeof SOURCES): Promise<string> {
  const shelf = join(SHELVES, process.env.QUORVANE_AS_SHIPPED ? `${name}-as-shipped` : name)
  const last = process.env.QUORVANE_LAST_BUILD ? newestSharedFolder(shelf) : undefined
  if (last) return last
  return sharedFolder({
    shelf,
    version: () => sourcesVersion(SOURCES[name]),
    make: (to) => compile(name, to),
  })
}

/**
 * Builds the client or the host in a separate process, because in a test runner's environment the bundler
 * would build for development.
 */
async function compile(name: string, folder: string): Promise<void> {
  await promisify(execFile)(process.execPath, [join(ROOT, 'e2e/harness/buildPart.mjs'), name, folder], {
    cwd: ROOT,
    env: { ...process.env, NODE_ENV: 'production', NO_COLOR: '1' },
  }).catch((error: Error & { stderr?: string }) => {
    throw new Error(`The ${name} does not build.\n${error.stderr || error.message}`)
  })
  // Store the version of the host's database code. Hosts with the same version can open each other's data,
  // and so share prepared test data.
  if (name !== 'host') return
  writeFileSync(join(folder, 'store-version'), sourcesVersion(['host/store']))
  // This code determines how an agent's work is stored in a thread's history. Store its version, too, because
  // the test data has to be prepared again when it changes.
  const threads = ['host/agents', 'host/threads', 'host/history', 'host/catalog']
  writeFileSync(join(folder, 'threads-version'), sourcesVersion(threads))
}

/** Returns a hash that changes whenever a file below these paths does, except for tests and Markdown. */
export function sourcesVersion(paths: readonly string[]): string {
  const hash = createHash('sha1')
  const visit = (path: string) => {
    const stat = statSync(path, { throwIfNoEntry: false })
    if (!stat || /\.test\.tsx?$|\.md$/.test(path)) return
    if (stat.isDirectory()) for (const name of readdirSync(path)) visit(join(path, name))
    else hash.update(`${path} ${stat.size} ${stat.mtimeMs}\n`)
  }
  for (const path of paths) visit(join(ROOT, path))
  return hash.digest('hex').slice(0, 12)
}
