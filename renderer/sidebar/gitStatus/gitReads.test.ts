/*
 * Checks that a quick status read fetches full details only when a file has newly changed, and
 * that later summaries keep the line count. The same steps run for a project's folder and for a
 * worktree.
 */
import { expect, it, vi } from 'vitest'
import { testChange, testStatus } from '../../git/testStatus.ts'
import { callHost } from '../../runtime/bridge.ts'
import { testProject } from '../../state/app/testStore.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { readMainStatus, readWorktreeStatuses } from './gitReads.ts'

vi.mock('../../runtime/bridge.ts', { spy: true })

const git = useGitStatusStore.getState
const quick = { project: testProject('p1'), isCurrent: () => true, isQuick: true }

it.each([
  ['project', () => readMainStatus(quick), () => git().statuses.p1],
  ['worktree', () => readWorktreeStatuses(quick, ['/w']), () => git().worktreeStatuses['/w']],
])('counts the lines of a newly changed file in a %s, once', async (_place, read, held) => {
  const asked: string[] = []
  vi.mocked(callHost).mockImplementation(async (...[name, payload]) => {
    const { detail } = payload as { detail: 'full' | 'summary' }
    asked.push(detail)
    // A summary carries no line counts, so the 7 can come only from a full read.
    const insertions = detail === 'full' ? 7 : 0
    const status = testStatus({ detail, unstaged: [testChange('a.ts', { insertions })] })
    return (name === 'getGitStatus' ? status : { statuses: { '/w': status } }) as never
  })
  await read()
  await read()
  // The first read asks twice, since the file is new to the store; the second stops after its
  // summary.
  expect(asked).toEqual(['summary', 'full', 'summary'])
  expect(held()?.totalInsertions).toBe(7)
})
