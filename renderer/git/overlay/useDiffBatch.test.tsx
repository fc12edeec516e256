/*
 * Checks that the separately read first diff fills the gap before the full batch, and never
 * replaces it. The host is mocked so that each request stays open until the test answers it, which
 * lets both orders of arrival be played through.
 */
import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { testChange, testStatus } from '../testStatus.ts'
import { useDiffBatch } from './useDiffBatch.ts'

/**
 * Must be hoisted, because Vitest moves `vi.mock` above the other statements. It holds one open
 * request per procedure name.
 */
const answers = vi.hoisted(() => new Map<string, (answer: object) => void>())
vi.mock('../../runtime/bridge.ts', async (load) => ({
  ...(await load<object>()),
  callHost: (procedure: string) => new Promise<object>((answer) => answers.set(procedure, answer)),
}))

const first = testChange('a.ts')
const status = testStatus({ unstaged: [first, testChange('b.ts')] })
const folder: ProjectLocation = { kind: 'posix', path: '/code' }
const all = { staged: {}, unstaged: { 'a.ts': 'newer', 'b.ts': 'other' } }

it.each([
  ['is shown before all diffs are loaded', ['getGitDiff', 'getGitDiffBatch'], { 'a.ts': 'first' }],
  ["doesn't replace all diffs if it arrives after them", ['getGitDiffBatch', 'getGitDiff'], all.unstaged],
])("the first file's diff %s", async (_when, [one, other], shown) => {
  const { result, act } = await renderHook(() => useDiffBatch(folder, status, 0, first))
  const answer = (procedure = '') =>
    act(async () => answers.get(procedure)!(procedure === 'getGitDiff' ? { diff: 'first' } : all))
  await answer(one)
  expect(result.current.batch?.unstaged).toEqual(shown)
  await answer(other)
  // Both orders must end with the full batch, in which `a.ts` is 'newer' and not 'first'.
  expect(result.current).toMatchObject({ batch: all, isDue: false })
})
