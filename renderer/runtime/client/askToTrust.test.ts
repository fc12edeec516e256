import { expect, it } from 'vitest'
import { useAskedQuestion } from '../../frame/controls/askToConfirm.ts'
import { askToTrust } from './askToTrust.tsx'

it('asks once for all worktrees of a repository', async () => {
  const ask = (path: string) =>
    askToTrust('http://host', { projectLocation: { kind: 'posix', path }, appliesTo: '/code/oven' })
  const answers = Promise.all(['/worktrees/1', '/worktrees/2', '/code/oven'].map(ask))
  useAskedQuestion.getState().asked?.answer(true)
  expect(await answers).toEqual([true, true, true])
})
