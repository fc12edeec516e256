import { expect, it, vi } from 'vitest'
import { commit } from './commit.ts'
import type * as Git from './git.ts'
import { readStatus } from './readStatus.ts'
import { testRepository } from './testRepository.ts'

const agent = vi.hoisted(() => ({ act: (): void => undefined, actsBefore: 'commit' }))

/** Simulates an agent that works in the folder right before one of our commands, usually `git commit`. */
vi.mock('./git.ts', async (original) => {
  const real = await original<typeof Git>()
  const git: typeof real.git = (folder, args, options) => {
    if (args[0] === agent.actsBefore) agent.act()
    return real.git(folder, args, options)
  }
  return { ...real, git }
})

function beginCommit(
  act: (folder: ReturnType<typeof testRepository>) => void,
  { actsBefore = 'commit', hasStaged = true } = {},
) {
  const folder = testRepository({ a: '1', b: '1' })
  folder.write({ a: 'mine', b: 'staged' })
  if (hasStaged) folder.git('add', 'b')
  folder.write({ b: 'mine' })
  agent.actsBefore = actsBefore
  agent.act = () => {
    agent.act = () => undefined
    act(folder)
  }
  const options = { message: 'Mine', addAll: true, requestId: 'x', asSeen: { branch: 'main' } }
  return { folder, made: commit(folder.path, options) }
}

it("keeps an agent's commit that was made right before the user's", async () => {
  const { folder, made } = beginCommit(({ write, git }) => {
    write({ new: 'theirs' })
    git('add', 'new')
    git('commit', '--quiet', '--message=Theirs', '--', 'new')
  })
  await made
  expect(folder.git('log', '--format=%s', '--name-only')).toBe('Mine\n\na\nb\nTheirs\n\nnew\nfirst\n\na\nb\n')
  expect(folder.git('status', '--porcelain')).toBe('')
})

it.each([
  ['at the last moment', {}, 'staged'],
  ['at the last moment, when nothing is staged', { hasStaged: false }, '1'],
  ['while the host looks for conflicts', { actsBefore: 'ls-files' }, 'staged'],
])('refuses a commit if an agent switches branches %s', async (_when, how, staged) => {
  const { folder, made } = beginCommit(({ git }) => git('switch', '--quiet', '--create', 'agent'), how)
  await expect(made).rejects.toThrow('another branch was checked out')
  expect(folder.git('log', '--all', '--format=%s')).toBe('first\n')
  expect([folder.git('show', ':a'), folder.git('show', ':b')]).toEqual(['1', staged])
})

it("commits nothing if an agent writes a file after the host has compared it with the user's view", async () => {
  const folder = testRepository({ a: '1' })
  folder.write({ a: 'mine' })
  const { unstaged } = await readStatus(folder.path)
  const asSeen = { branch: 'main', revisions: { a: unstaged[0]!.revision! } }
  agent.actsBefore = 'write-tree'
  agent.act = () => folder.write({ a: 'theirs' })
  const options = { message: 'Mine', addAll: true, requestId: 'x', asSeen }
  await expect(commit(folder.path, options)).rejects.toMatchObject({ code: 'changed_meanwhile' })
  expect(folder.git('log', '--format=%s')).toBe('first\n')
})
