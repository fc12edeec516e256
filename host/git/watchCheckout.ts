import { basename, join, relative, sep } from 'node:path'
import { watch, type FSWatcher } from 'chokidar'
import { runGit } from './git.ts'
import { findRepository } from './repository.ts'

/**
 * `files`: something in the folder changed. `git`: a commit or what is staged. `branches`: what all checkouts of the
 * repository share.
 */
export type CheckoutChange = 'files' | 'git' | 'branches'

/** Never worth a look, also where they appear later or no ignore file names them. */
const SKIPPED = new Set(['.git', 'node_modules', '.venv', '__pycache__', '.DS_Store'])

/** Tells when a checkout changes. Ignored folders are left out: they hold most files and change the most. */
export async function watchCheckout(
  folder: string,
  options: { withBranches: boolean },
  listener: { changed(what: CheckoutChange): void; failed(error: unknown): void },
): Promise<{ close(): Promise<void> }> {
  const repository = await findRepository(folder)
  const ignored = repository ? await listIgnoredFolders(folder) : new Set<string>()
  const watchers: FSWatcher[] = []
  const start = (paths: string | string[], what: CheckoutChange, isIgnored: (path: string) => boolean) => {
    const watcher = watch(paths, { ignoreInitial: true, followSymlinks: false, ignored: isIgnored })
    watcher.on('all', () => listener.changed(what)).on('error', (error) => listener.failed(error))
    watchers.push(watcher)
  }
  start(folder, 'files', (path) => {
    return path !== folder && (SKIPPED.has(basename(path)) || ignored.has(relative(folder, path)))
  })
  if (repository) {
    const { gitDir, commonDir } = repository
    const isLock = (path: string) => path.endsWith('.lock')
    start(
      ['HEAD', 'index', 'MERGE_HEAD'].map((name) => join(gitDir, name)),
      'git',
      isLock,
    )
    if (options.withBranches) {
      const shared = ['refs', 'packed-refs', 'config'].map((name) => join(commonDir, name))
      // The host keeps its own checkpoints there.
      const own = join(commonDir, 'refs', 'quorvane')
      start(shared, 'branches', (path) => path === own || isLock(path))
    }
  }
  return {
    async close() {
      await Promise.all(watchers.map((watcher) => watcher.close()))
    },
  }
}

async function listIgnoredFolders(folder: string): Promise<Set<string>> {
  const args = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z']
  const { output } = await runGit(folder, args)
  const folders = output
    .toString('utf8')
    .split('\0')
    .filter((path) => path.endsWith('/'))
  return new Set(folders.map((path) => path.slice(0, -1).split('/').join(sep)))
}
