import { spawn } from 'node:child_process'
import { cpSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from '@photostructure/sqlite'
import { pairClient, runHost } from '../harness/runHost.ts'
import { sharedFolder } from '../harness/sharedFolder.ts'
import { SHELVES, sourcesVersion, type TestBuild } from '../harness/testBuild.ts'
import { emptyPlace, type Place, removePlace } from './place.ts'
import {
  filesWithPaths,
  makeRepositories,
  oldProjectPaths,
  PROJECT_NAMES,
  projectPath,
  repositoryPath,
  worktreePath,
} from './repositories.ts'
import { TALK_SCRIPTS } from './roughTalk.ts'
import { addRestingThreads } from './threads.ts'
import { worldOn } from './world.ts'

const madeBy = () => sourcesVersion(['e2e/world'])

let original: Promise<string> | undefined

/**
 * Fills `place` with a copy of the prepared test data. Preparing the data takes seconds and copying it next
 * to none, so it is only prepared again when its sources have changed.
 */
export async function copyWorld(build: TestBuild, place: Place, { fresh = false }): Promise<void> {
  const about = (name: string) => readFileSync(join(build.hostDir, name), 'utf8')
  original ??= sharedFolder({
    shelf: join(SHELVES, 'worlds', about('store-version')),
    version: () => madeBy() + about('threads-version'),
    make: (to) => makeWorld(build, to),
  })
  const source = await original
  await copyRepositories(source, place)
  copyPart(source, fresh ? 'fresh-data' : 'data', place.dataDir)
  relocateStore(place, madeAt(source))
}

const copyPart = (source: string, part: string, to: string) =>
  cpSync(join(source, part), to, { recursive: true, verbatimSymlinks: true })

/**
 * Returns the folder in which the test data was prepared. Copied files still contain absolute paths to it.
 */
const madeAt = (source: string) => readFileSync(join(source, 'made-at'), 'utf8')

/** Replaces all settings, which a paired client isn't allowed to do. The host must not be running. */
export function writeHostSettings(place: Place, settings: object): void {
  withStore(place, (store) =>
    store
      .prepare(`INSERT OR REPLACE INTO host (name, value) VALUES ('settings', ?)`)
      .run(JSON.stringify(settings)),
  )
}

export function changeHostSettings(place: Place, change: object): void {
  withStore(place, (store) =>
    store
      .prepare(`UPDATE host SET value = json_patch(value, ?) WHERE name = 'settings'`)
      .run(JSON.stringify(change)),
  )
}

/**
 * Returns the prepared git repositories. They are cached apart from the other test data, because making them
 * takes hundreds of git commands, and never depends on the host.
 */
function sharedRepositories(): Promise<string> {
  return sharedFolder({
    shelf: join(SHELVES, 'repositories'),
    version: madeBy,
    async make(to) {
      const place = emptyPlace()
      makeRepositories(place)
      keep(place, to)
    },
  })
}

function keep(place: Place, to: string): void {
  writeFileSync(join(place.folder, 'made-at'), place.folder)
  cpSync(place.folder, to, { recursive: true, verbatimSymlinks: true })
  removePlace(place)
}

async function makeWorld(build: TestBuild, to: string): Promise<void> {
  const place = emptyPlace()
  const scripts = join(place.folder, 'scripts.json')
  writeFileSync(scripts, JSON.stringify(TALK_SCRIPTS))
  const env = { ...place.env, PRACTICE_SCRIPTS: scripts }
  const start = (dataDir: string) =>
    runHost({ ...build, dataDir, env, agentPath: place.bin, log: () => undefined })
  await copyRepositories(await sharedRepositories(), place)
  const [unused, host] = await Promise.all([start(join(place.folder, 'fresh-data')), start(place.dataDir)])
  try {
    const world = worldOn(place, await pairClient(host))
    const paths = PROJECT_NAMES.map((name) => projectPath(place, name))
    for (const path of [...paths, ...oldProjectPaths(place)]) await world.addProject(path)
    await addRestingThreads(world)
  } finally {
    await Promise.all([unused.close(), host.close()])
  }
  keep(place, to)
}

async function copyRepositories(source: string, place: Place): Promise<void> {
  for (const part of ['home', 'remotes']) copyPart(source, part, join(place.folder, part))
  for (const file of filesWithPaths(place))
    writeFileSync(file, readFileSync(file, 'utf8').replaceAll(madeAt(source), place.folder))
  // Copied files look changed to Git. Refresh the index now, or the first `git status` of an agent would
  // write it and make the host read the status again.
  const refresh = (cwd: string) =>
    new Promise((done) =>
      spawn('git', ['update-index', '-q', '--refresh'], { cwd, env: place.env, stdio: 'ignore' }).once(
        'close',
        done,
      ),
    )
  await Promise.all(
    [...PROJECT_NAMES.map((name) => repositoryPath(place, name)), worktreePath(place)].map(refresh),
  )
}

/**
 * Replaces the path of the original folder in the database, where many tables and agents' messages contain
 * it.
 */
function relocateStore(place: Place, madeAt: string): void {
  withStore(place, (store) => {
    const columns = store
      .prepare(
        `SELECT t.name AS tableName, c.name FROM pragma_table_list t, pragma_table_info(t.name) c
         WHERE t.schema = 'main' AND t.type = 'table' AND c.type = 'TEXT' AND t.name NOT LIKE 'sqlite%'`,
      )
      .all() as { tableName: string; name: string }[]
    for (const { tableName, name } of columns) {
      store
        .prepare(`UPDATE "${tableName}" SET "${name}" = replace("${name}", ?, ?) WHERE instr("${name}", ?)`)
        .run(madeAt, place.folder, madeAt)
    }
  })
}

function withStore({ dataDir }: Place, change: (store: InstanceType<typeof DatabaseSync>) => void): void {
  const store = new DatabaseSync(join(dataDir, 'quorvane.sqlite'))
  try {
    store.exec('PRAGMA synchronous = OFF')
    change(store)
  } finally {
    store.close()
  }
}
