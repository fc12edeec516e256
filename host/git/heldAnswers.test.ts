import { tmpdir } from 'node:os'
import { expect, it, vi } from 'vitest'
import { runGit } from './git.ts'
import { HeldAnswers } from './heldAnswers.ts'

const status = { name: 'status', about: 'files', lastsMs: 60_000 } as const
const branches = { name: 'branches', about: 'branches', lastsMs: 60_000 } as const

type Row = [
  after: string,
  happen: (answers: HeldAnswers) => unknown,
  times: { status: number; branches: number },
]

it.each<Row>([
  ['no change', () => undefined, { status: 1, branches: 1 }],
  ['a saved file', (answers) => answers.changed('files'), { status: 2, branches: 1 }],
  ['a commit', (answers) => answers.changed('git'), { status: 2, branches: 2 }],
  ['a read-only command', () => runGit(tmpdir(), ['diff', '--raw']), { status: 1, branches: 1 }],
  ['any other command of the host', () => runGit(tmpdir(), ['version']), { status: 2, branches: 2 }],
])(
  'caches Git answers until they may have changed (number of reads after %s: $2)',
  async (_after, happen, times) => {
    const answers = new HeldAnswers()
    answers.isWatched = true
    const read = vi.fn(async (name: string) => name)
    const readBoth = async () => {
      for (const question of [status, branches]) await answers.read(question, () => read(question.name))
    }
    await readBoth()
    await happen(answers)
    await readBoth()
    const countOf = (name: string) => read.mock.calls.filter(([asked]) => asked === name).length
    expect({ status: countOf('status'), branches: countOf('branches') }).toEqual(times)
  },
)

it('without a file watcher, only simultaneous requests share an answer, and failures are never cached', async () => {
  const answers = new HeldAnswers()
  const read = vi.fn(async () => 'clean')
  await Promise.all([answers.read(status, read), answers.read(status, read)])
  expect(read).toHaveBeenCalledTimes(1)
  read.mockRejectedValueOnce(new Error('busy'))
  await expect(answers.read(status, read)).rejects.toThrow('busy')
  answers.isWatched = true
  expect(await answers.read(status, read)).toBe('clean')
})
