import { expect, it, vi } from 'vitest'
import { ERROR_DETAILS_SEPARATOR } from '../../renderer/contracts/wire/names.ts'
import { pull } from './network.ts'
import { testFolder, testRepository } from './testRepository.ts'

/** Simulates a rebase that can't be aborted, for example because another program has locked the folder. */
vi.mock('./abortUnfinished.ts', async () => {
  const { withDetails } = await import('./gitFailure.ts')
  const reason = withDetails('Locked', 'fatal: Locked\nDelete the lock')
  return { abortUnfinished: () => Promise.reject(new Error(reason)) }
})

it("says where the user's changes are when a pull can be neither finished nor undone", async () => {
  const theirs = testRepository({ a: '1\n', b: '1\n' })
  const mine = testFolder()
  mine.git('clone', '--quiet', theirs.path, '.')
  mine.git('config', 'user.name', 'Test')
  mine.git('config', 'user.email', 'test@example.com')
  for (const folder of [theirs, mine]) {
    folder.write({ a: `${folder.path}\n` })
    folder.git('commit', '--quiet', '--all', '--message=more')
  }
  mine.write({ b: 'mine\n' })
  const error = (await pull(mine.path, { rebase: true, preserveLocalChanges: true }).catch(
    (reason: unknown) => reason,
  )) as Error
  expect(error.message.split(ERROR_DETAILS_SEPARATOR)[1]).toBe('Locked\nfatal: Locked\nDelete the lock')
  const commands = /Run git (rebase --abort) in a terminal, then git (stash apply \w+)\./.exec(error.message)
  for (const command of commands!.slice(1)) mine.git(...command.split(' '))
  expect([mine.read('a'), mine.read('b')]).toEqual([`${mine.path}\n`, 'mine\n'])
})
