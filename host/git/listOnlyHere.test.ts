import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { listOnlyHere } from './listOnlyHere.ts'
import { testRepository } from './testRepository.ts'

it("finds changes in a submodule even if another submodule's repository is missing", async () => {
  const [library, project] = [testRepository({ a: '1' }), testRepository()]
  for (const name of ['broken', 'changed', 'clean'])
    project.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.path, name)
  project.git('commit', '--quiet', '--message=libraries')
  project.write({ 'changed/new': 'mine' })
  rmSync(join(project.path, '.git/modules/broken'), { recursive: true })
  expect(await listOnlyHere(project.path)).toEqual([{ kind: 'submodules', paths: ['broken', 'changed'] }])
})
