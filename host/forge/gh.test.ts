import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { testFolder } from '../git/testRepository.ts'
import { runGh } from './gh.ts'

it('leaves room for what somebody waits for, however many lists are slow', async () => {
  const { path } = testFolder()
  const [program, go] = [join(path, 'gh'), join(path, 'go')]
  writeFileSync(program, `#!/bin/sh\nuntil [ "$1" = merge ] || [ -e '${go}' ]; do sleep 0.1; done\n`, {
    mode: 0o755,
  })
  const lists = Array.from({ length: 9 }, () => runGh(program, ['list'], {}, { isPatient: true }))
  expect(await runGh(program, ['merge'])).toMatchObject({ succeeded: true })
  writeFileSync(go, '')
  await Promise.all(lists)
})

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
