import { execFileSync, spawn } from 'node:child_process'
import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { readStatus } from '../host/git/readStatus.ts'

/*
 * Measures how much longer the host takes than `git status` in a large repository. Git and the host run in
 * turns, so that other programs slow down both of them equally.
 */

const FILES = 20_000
const CHANGED = 40
const ROUNDS = 40
const LIMIT = 1.1

const folder = mkdtempSync(join(tmpdir(), 'quorvane-bench-'))
const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, stdio: 'ignore' })
try {
  fill()
  const times = {
    'git status': [] as number[],
    'host, summary': [] as number[],
    'host, with line counts': [] as number[],
    'host, its first look': [] as number[],
  }
  const earlier = await readStatus(folder)
  for (let round = 0; round < ROUNDS; round += 1) {
    times['git status'].push(await time(plainStatus))
    times['host, summary'].push(await time(() => readStatus(folder, { detail: 'summary' })))
    times['host, with line counts'].push(await time(() => readStatus(folder, { earlier })))
    times['host, its first look'].push(await time(() => readStatus(folder)))
  }
  const plain = median(times['git status'])
  for (const [name, values] of Object.entries(times)) {
    const ratio = median(values) / plain
    const verdict = ratio > LIMIT ? ` (over ${LIMIT})` : ''
    console.log(`${name}: ${median(values).toFixed(1)} ms, ${ratio.toFixed(2)} times git status${verdict}`)
  }
} finally {
  rmSync(folder, { recursive: true, force: true })
}

function fill(): void {
  for (let index = 0; index < FILES; index += 1) {
    const parent = join(folder, 'src', String(Math.floor(index / 100)))
    if (index % 100 === 0) mkdirSync(parent, { recursive: true })
    writeFileSync(join(parent, `${index}.ts`), `export const value${index} = ${index}\n`.repeat(20))
  }
  git('init', '--quiet')
  git('add', '--all')
  git('-c', 'user.name=Bench', '-c', 'user.email=bench@example.com', 'commit', '--quiet', '--message=all')
  for (let index = 0; index < CHANGED; index += 1) {
    appendFileSync(join(folder, 'src', String(index), `${index * 100}.ts`), 'changed\n')
    writeFileSync(join(folder, 'src', String(index), 'new.ts'), 'new\n')
  }
  // Let Git update its index first. Git reads all files again that are as new as the index, such as these new
  // ones. In real checkouts, files are older.
  git('status')
}

/** Runs `git status` for the same information as the host, so that the difference is the host's own work. */
function plainStatus(): Promise<void> {
  const args = ['status', '--porcelain=v2', '-z', '--branch', '--untracked-files=all']
  const env = { ...process.env, GIT_OPTIONAL_LOCKS: '0' }
  const child = spawn('git', args, { cwd: folder, env, stdio: ['ignore', 'pipe', 'ignore'] })
  child.stdout.resume()
  return new Promise((resolve) => child.once('close', () => resolve()))
}

async function time(work: () => Promise<unknown>): Promise<number> {
  const began = performance.now()
  await work()
  return performance.now() - began
}

function median(values: readonly number[]): number {
  return [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)]!
}
