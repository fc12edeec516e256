import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { watchCheckout } from '../host/git/watchCheckout.ts'

/*
 * Measures the host's work after an agent has edited thousands of files at once. As with `sed -i`, each file
 * is written under another name, then renamed.
 */

const FOLDERS = 3
const FILES = 3_000
const LIMIT_MS = 5_000

const folder = mkdtempSync(join(tmpdir(), 'quorvane-bench-'))
const paths = Array.from({ length: FILES }, (_, index) =>
  join(folder, String(index % FOLDERS), `${index}.ts`),
)
try {
  for (let index = 0; index < FOLDERS; index += 1) mkdirSync(join(folder, String(index)))
  for (const path of paths) writeFileSync(path, 'export const a = 1\n')
  execFileSync('git', ['init', '--quiet'], { cwd: folder })
  const told = new Set<string>()
  const watch = await watchCheckout(folder, {
    withBranches: false,
    ignoredFolders: () => Promise.resolve([]),
    changed: () => undefined,
    fileChanged: (path) => told.add(path),
    failed: console.error,
  })
  await watch.complete
  const before = process.cpuUsage()
  for (const [index, path] of paths.entries()) {
    writeFileSync(`${path}.new`, 'export const a = 2\n')
    renameSync(`${path}.new`, path)
    // Let the file watcher run: the system only queues a limited number of events, and drops all others.
    if (index % 100 === 0) await setImmediate()
  }
  while (told.size < FILES) await new Promise((resolve) => setTimeout(resolve, 100))
  const { user, system } = process.cpuUsage(before)
  const worked = (user + system) / 1000
  console.log(
    `${FILES} files edited: ${worked.toFixed(0)} ms of work${worked > LIMIT_MS ? ` (over ${LIMIT_MS})` : ''}`,
  )
  await watch.close()
} finally {
  rmSync(folder, { recursive: true, force: true })
}
