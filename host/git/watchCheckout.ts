import { existsSync, lstatSync, type Stats } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { watch, type FSWatcher } from 'chokidar'
import { foldPath } from '../files/hostPath.ts'
import { listIgnoredFolders } from './ignoredFolders.ts'
import { listLinks } from './keepSubmoduleCommits.ts'
import { findRepository, movesOf } from './repository.ts'

/**
 * `files`: something in the folder changed. `git`: a commit or what is staged. `branches`: what all checkouts of the
 * repository share.
 */
export type CheckoutChange = 'files' | 'git' | 'branches'

export type FileChange = 'created' | 'changed' | 'deleted'

const FILE_CHANGES: Partial<Record<string, FileChange>> = {
  add: 'created',
  change: 'changed',
  unlink: 'deleted',
}

type Options = {
  withBranches: boolean
  /** Asked once, when the watch begins. */
  ignoredFolders(): Promise<string[]>
  /** `at` is a time of `performance`: by default it was just now. */
  changed(what: CheckoutChange, at?: number): void
  fileChanged?(path: string, how: FileChange): void
  /** Told once: a system that runs out of watches complains for every folder. */
  failed(reason: string): void
}

export type CheckoutWatch = {
  /** Not where there was no repository when it began. */
  seesCommits: boolean
  /** Nothing tells of changed files in them, or of commits in those that lie in others. */
  readonly hasSubmodules: boolean
  /** Resolves when no change is missed any more. A large folder takes long. */
  complete: Promise<unknown>
  close(): Promise<void>
}

/** Never worth a look, also where no ignore file names them. */
const SKIPPED = new Set(['.git', 'node_modules', '.venv', '__pycache__', '.DS_Store'])
const LOOK_AGAIN_MS = 1_000

/** Tells when a checkout changes. Ignored folders are left out: they hold most files and change the most. */
export async function watchCheckout(folder: string, options: Options): Promise<CheckoutWatch> {
  // At once: whoever asks for the status meanwhile gets the same one.
  const [ignoredFolders, repository] = await Promise.all([options.ignoredFolders(), findRepository(folder)])
  const watchers: FSWatcher[] = []
  const beginnings: Promise<void>[] = []
  let hasFailed = false
  function start(
    paths: string | string[],
    what: CheckoutChange,
    ignored: (path: string, stats?: Stats) => boolean,
  ): FSWatcher {
    const watcher = watch(paths, { ignoreInitial: true, followSymlinks: false, ignored })
    watcher.on('all', () => options.changed(what))
    beginnings.push(
      new Promise((resolve) => {
        watcher.once('ready', () => {
          // It takes a while to look through a folder, and tells nothing of what is written meanwhile.
          options.changed(what === 'branches' ? what : 'git', lastChangeIn(watcher, folder))
          resolve()
        })
      }),
    )
    watcher.on('error', (error) => {
      const { code, path } = error as NodeJS.ErrnoException
      // What git can't see either, such as the data of a container, is no loss.
      if (code === 'EACCES' && path !== folder) return
      if (!hasFailed) options.failed(error instanceof Error ? error.message : String(error))
      hasFailed = true
    })
    watchers.push(watcher)
    return watcher
  }

  const ignored = new Set(ignoredFolders)
  // When the folder itself is moved away, the system tells so by its name.
  const names = new Set([foldPath(basename(folder))])
  const files = start(folder, 'files', (path, stats) => {
    if (relative(folder, path) === '') return false
    const name = basename(path)
    if (SKIPPED.has(name) || ignored.has(relative(folder, path))) return true
    // Programs such as `sed -i` write to a file of another name first. For each that is gone by now, the watcher would look at
    // all others in its folder: a minute of work after an edit of a thousand. Of a file that was there, the system may tell under
    // the name that whoever deleted it has typed.
    const known = foldPath(name)
    if (!names.has(known) && !stats && !lstatSync(path, { throwIfNoEntry: false })) return true
    names.add(known)
    return false
  })
  files.on('all', (event, path) => {
    const how = FILE_CHANGES[event]
    if (how) options.fileChanged?.(path, how)
  })
  // Left out above, and the watches below say nothing when the folder that holds their files is moved away.
  files.on('raw', (event: string, name: string | null) => {
    if (event === 'rename' && name === '.git') options.changed('branches')
  })
  let lookAgain: NodeJS.Timeout | undefined
  let hasSubmodules = false
  const watchedMoves = new Set<string>()
  async function watchSubmodules(): Promise<void> {
    hasSubmodules = repository !== undefined && existsSync(join(repository.root, '.gitmodules'))
    if (!hasSubmodules) return
    const moves = await listSubmoduleMoves(folder).catch(() => [])
    const fresh = moves.filter((path) => !watchedMoves.has(path))
    for (const path of fresh) watchedMoves.add(path)
    if (fresh.length > 0 && !files.closed) start(fresh, 'git', () => false)
  }
  await watchSubmodules()
  if (repository) {
    const { gitDir, commonDir } = repository
    const isLock = (path: string) => path.endsWith('.lock')
    start(
      ['HEAD', 'index', 'MERGE_HEAD'].map((name) => join(gitDir, name)),
      'git',
      isLock,
    )
    if (options.withBranches) {
      const shared = ['refs', 'packed-refs', 'reftable', 'config'].map((name) => join(commonDir, name))
      // The host keeps its own checkpoints there.
      const own = join(commonDir, 'refs', 'quorvane')
      // Compared as places: on Windows the watcher asks with slashes.
      start(shared, 'branches', (path) => !relative(own, path) || isLock(path))
    }
    // The first build of a project makes its ignored folders while it is watched, and submodules come at any time.
    files.on('all', (event, path) => {
      if (event !== 'addDir' && basename(path) !== '.gitmodules') return
      lookAgain ??= setTimeout(async () => {
        const present = await listIgnoredFolders(folder).catch(() => [])
        const fresh = present.filter((path) => !ignored.has(path))
        for (const path of fresh) ignored.add(path)
        if (!files.closed) files.unwatch(fresh.map((path) => join(folder, path)))
        lookAgain = undefined
        await watchSubmodules()
      }, LOOK_AGAIN_MS)
    })
  }
  return {
    seesCommits: repository !== undefined,
    get hasSubmodules() {
      return hasSubmodules
    },
    complete: Promise.all(beginnings),
    async close() {
      clearTimeout(lookAgain)
      await Promise.all(watchers.map((watcher) => watcher.close()))
    },
  }
}

async function listSubmoduleMoves(folder: string): Promise<string[]> {
  const moves = await Promise.all((await listLinks(folder)).map((path) => movesOf(join(folder, path))))
  return moves.filter((path) => path !== undefined)
}

/** Looking at more takes longer than asking git again. */
const MAX_DATED_FILES = 2_000
/** Systems date changes by a clock that ticks slowly. */
const TICK_MS = 20
/** Some disks keep no more than every second one. */
const COARSE_TICK_MS = 2_000

/** When anything that is watched last changed, as a time of `performance`. */
function lastChangeIn(watcher: FSWatcher, folder: string): number {
  const now = performance.now()
  const paths = Object.entries(watcher.getWatched()).flatMap(([parent, names]) =>
    // What stands beside the folder is of no interest.
    parent === dirname(folder) ? [] : [parent, ...names.map((name) => join(parent, name))],
  )
  if (paths.length > MAX_DATED_FILES || !existsSync(folder)) return now
  const times = paths.map((path) => {
    // One that is gone has changed its folder.
    const changed = lstatSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0
    return changed + (changed % 1_000 === 0 ? COARSE_TICK_MS : TICK_MS)
  })
  return Math.min(now, Math.max(...times) - Date.now() + now)
}
