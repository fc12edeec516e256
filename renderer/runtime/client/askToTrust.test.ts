import { expect, it } from 'vitest'
import { useAskedQuestion } from '../../frame/controls/askToConfirm.ts'
import { askToTrust } from './askToTrust.tsx'

it('asks the user only once whether to trust a repository and its worktrees', async () => {
  const ask = (path: string) =>
    askToTrust('http://host', { projectLocation: { kind: 'posix', path }, appliesTo: '/code/oven' })
  const answers = Promise.all(['/worktrees/1', '/worktrees/2', '/code/oven'].map(ask))
  useAskedQuestion.getState().asked?.answer(true)
  expect(await answers).toEqual([true, true, true])
})
