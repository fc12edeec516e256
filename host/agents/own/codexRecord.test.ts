import { mkdirSync, realpathSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { testFolder } from '../../git/testRepository.ts'
import { findCodexSession, followCodexSession } from './codexRecord.ts'

/** Writes the record of a session that began at this time. */
function record(home: string, time: number, cwd: string, originator = 'codex-tui'): string {
  const folder = join(home, 'sessions', ...new Date(time).toISOString().slice(0, 10).split('-'))
  mkdirSync(folder, { recursive: true })
  const digits = time.toString(16).padStart(12, '0')
  const id = `${digits.slice(0, 8)}-${digits.slice(8)}-7000-8000-${String(time).slice(-12)}`
  writeFileSync(join(folder, `rollout-${id}.jsonl`), JSON.stringify({ payload: { id, cwd, originator } }))
  return id
}

it('finds the session to which a Codex terminal has switched', async () => {
  const home = testFolder().path
  const since = Date.now()
  const written = (id: string, time: number, begun = since) => {
    const day = join(home, 'sessions', ...new Date(begun).toISOString().slice(0, 10).split('-'))
    utimesSync(join(day, `rollout-${id}.jsonl`), time / 1000, time / 1000)
    return id
  }
  const [known, left, current] = [1, 2, 3].map((after) => record(home, since + after, '/bakery'))
  const follow = (turnAt: number) =>
    followCodexSession({ home: { path: home } }, known!, { cwd: '/bakery', since, taken: new Set(), turnAt })
  written(known!, since + 5000)
  written(left!, since + 6000)
  written(current!, since + 9000)
  expect(await follow(since + 4000)).toBe(known)
  expect(await follow(since + 8000)).toBe(current)
  expect(await follow(since + 10_000)).toBe(known)

  // The user has resumed a session that began long ago, and outside of a terminal. The host must find it as
  // well.
  const longAgo = Date.parse('2026-01-05T12:00:00Z')
  const old = written(record(home, longAgo, '/bakery', 'an-adapter'), since + 11_000, longAgo)
  const history = [old, current].map((session_id) => JSON.stringify({ session_id, ts: 1, text: 'Go on' }))
  writeFileSync(join(home, 'history.jsonl'), `${history.join('\n')}\n`)
  expect(await follow(since + 10_000)).toBe(old)
})

it('finds the session that a Codex terminal has started in a folder', async () => {
  const home = testFolder()
  const since = Date.parse('2026-12-28T23:59:59Z')
  record(home.path, since - 1000, '/bakery')
  record(home.path, since + 1000, '/bakery/oven')
  record(home.path, since + 2000, '/bakery', 'an-adapter')
  const taken = new Set<string>()
  const find = (cwd = '/bakery') => findCodexSession({ home: { path: home.path } }, { cwd, since, taken })
  expect(await find()).toBeUndefined()
  const id = record(home.path, since + 3000, '/bakery')
  expect(await find()).toBe(id)
  taken.add(id)
  expect(await find()).toBeUndefined()

  const folder = join(home.path, 'sessions')
  const link = join(home.path, 'link')
  symlinkSync(folder, link)
  const linked = record(home.path, since + 4000, realpathSync(folder))
  expect(await find(link)).toBe(linked)
})
