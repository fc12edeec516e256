import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { testFolder } from '../git/testRepository.ts'
import { runGh } from './gh.ts'

it('runs at most four at once, however many are asked for', async () => {
  const { path } = testFolder()
  const [program, log] = [join(path, 'gh'), join(path, 'log')]
  writeFileSync(program, `#!/bin/sh\necho 1 >> '${log}'; sleep 0.3; echo -1 >> '${log}'; exit $1\n`, {
    mode: 0o755,
  })
  const ends = await Promise.all(
    Array.from({ length: 16 }, (_, index) => runGh(program, [String(index % 2)])),
  )
  expect(ends.filter(({ succeeded }) => succeeded)).toHaveLength(8)
  let running = 0
  const counts = readFileSync(log, 'utf8')
    .trim()
    .split('\n')
    .map((change) => (running += Number(change)))
  expect(Math.max(...counts)).toBeLessThanOrEqual(4)
})
