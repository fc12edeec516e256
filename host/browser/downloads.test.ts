import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { keepDownload, safeFileName } from './downloads.ts'

it.each([
  ['../../.bashrc', 'bashrc'],
  ['C:\\Windows\\con.txt', '_con.txt'],
  ['a:b\n?.csv ', 'a_b__.csv'],
  ['..', 'download'],
  [`${'語'.repeat(300)}.pdf`, `${'語'.repeat(65)}.pdf`],
])('keeps %j in its folder as %s', (suggested, name) => {
  expect(safeFileName(suggested)).toBe(name)
})

it('keeps all of several files of one name that end at the same moment', async () => {
  const [from, folder] = ['from', 'to'].map((name) => mkdtempSync(join(tmpdir(), `quorvane-${name}-`)))
  onTestFinished(() => [from, folder].forEach((each) => rmSync(each!, { recursive: true })))
  const names = ['1', '2', '3']
  for (const name of names) writeFileSync(join(from!, name), name)
  const kept = await Promise.all(names.map((name) => keepDownload(join(from!, name), folder!, 'a.csv')))
  expect(kept.map((path) => readFileSync(path, 'utf8'))).toEqual(names)
  expect(kept.map((path) => basename(path)).toSorted()).toEqual(['a (1).csv', 'a (2).csv', 'a.csv'])
  expect(readdirSync(from!)).toEqual([])
})
