import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { testFolder } from '../../git/testRepository.ts'
import { findCodexSession } from './codexRecord.ts'

it('finds the session that a terminal has begun in a folder', async () => {
  const home = testFolder()
  const since = Date.parse('2026-12-28T23:59:59Z')
  const folder = join(home.path, 'sessions', '2026', '12', '29')
  mkdirSync(folder, { recursive: true })
  const record = (afterMs: number, cwd: string, originator: string) => {
    const time = (since + afterMs).toString(16).padStart(12, '0')
    const id = `${time.slice(0, 8)}-${time.slice(8)}-7000-8000-${String(afterMs + 5000).padStart(12, '0')}`
    writeFileSync(join(folder, `rollout-${id}.jsonl`), JSON.stringify({ payload: { id, cwd, originator } }))
    return id
  }
  record(-1000, '/bakery', 'codex-tui')
  record(1000, '/bakery/oven', 'codex-tui')
  record(2000, '/bakery', 'an-adapter')
  const taken = new Set<string>()
  const find = (cwd = '/bakery') => findCodexSession({ home: { path: home.path } }, { cwd, since, taken })
  expect(await find()).toBeUndefined()
  const id = record(3000, '/bakery', 'codex-tui')
  expect(await find()).toBe(id)
  taken.add(id)
  expect(await find()).toBeUndefined()

  const link = join(home.path, 'link')
  symlinkSync(folder, link)
  const linked = record(4000, realpathSync(folder), 'codex-tui')
  expect(await find(link)).toBe(linked)
})
