import { join } from 'node:path'
import { expect, it } from 'vitest'
import { testFolder } from '../git/testRepository.ts'
import { expandReplaceAll } from './expandReplaceAll.ts'

it('shows every place in a file that a replace-all edit changes', async () => {
  const folder = testFolder()
  folder.write({ 'a.txt': 'old 1\nnew\nold 2\n' })
  const diff = { type: 'diff' as const, path: join(folder.path, 'a.txt'), oldText: 'old', newText: '$&' }
  const all = { content: [diff], rawInput: { replace_all: true } }
  expect(await expandReplaceAll(all)).toEqual([
    { ...diff, oldText: 'old 1\nnew\nold 2\n', newText: '$& 1\nnew\n$& 2\n' },
  ])
  expect(await expandReplaceAll({ ...all, rawInput: { replace_all: false } })).toBeUndefined()
  expect(
    await expandReplaceAll({ ...all, content: [{ ...diff, path: join(folder.path, 'gone') }] }),
  ).toBeUndefined()
})
