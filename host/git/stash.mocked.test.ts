/*
 * Checks that stashing and restoring in one worktree leaves alone the stashes that another
 * worktree adds to the shared list. The mock wraps the real Git calls and runs `agent.stash` at
 * two moments, and the test supplies that function once both worktrees exist.
 */
import { expect, it, vi } from 'vitest'
import type * as Git from './git.ts'
import { stashChanges } from './stash.ts'
import { testFolder, testRepository } from './testRepository.ts'
import { unstashChanges } from './unstash.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the object its factory uses must be hoisted too.
 */
const agent = vi.hoisted(() => ({ stash: (): void => undefined }))

/**
 * Simulates an agent in another worktree that stashes changes right after our stash was stored, and again
 * right before we first drop it.
 */
vi.mock('./git.ts', async (original) => {
  const real = await original<typeof Git>()
  const moments = new Set(['store', 'drop'])
  const during =
    <T>(run: (...call: Parameters<typeof real.git>) => Promise<T>) =>
    async (...call: Parameters<typeof real.git>) => {
      const command = call[1][0] === 'stash' ? call[1][1]! : ''
      // `delete` returns true only the first time, so a repeated `store` or `drop` runs without
      // another agent stash.
      const isMoment = moments.delete(command)
      // This stash pushes ours down one place just before the drop, so a position read earlier now
      // points to another entry.
      if (isMoment && command === 'drop') agent.stash()
      const result = await run(...call)
      if (isMoment && command === 'store') agent.stash()
      return result
    }
  return { ...real, git: during(real.git), runGit: during(real.runGit) }
})

it('restores and drops only its own stash while an agent stashes changes too', async () => {
  const folder = testRepository({ a: '1\n' })
  const worktree = testFolder()
  folder.git('worktree', 'add', '--quiet', '-b', 'work', worktree.path)
  const messages = ['one', 'two']
  agent.stash = () => {
    const message = messages.shift()!
    worktree.write({ a: `${message}\n` })
    worktree.git('stash', 'push', '--quiet', `--message=${message}`)
  }
  folder.write({ a: 'mine\n', new: 'mine\n' })
  const stash = await stashChanges(folder.path, 'Changes before a pull')
  expect(await unstashChanges(folder.path, stash!)).toEqual({ stashReapplied: true })
  expect([folder.read('a'), folder.read('new')]).toEqual(['mine\n', 'mine\n'])
  // Git lists the newest first, `two` before `one`, hence the sorting below.
  const left = folder.git('stash', 'list', '--format=%gs').trim().split('\n')
  expect(left.toSorted()).toEqual(['On work: one', 'On work: two'])
})
