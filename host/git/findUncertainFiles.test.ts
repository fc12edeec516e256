import { lstatSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { openStore } from '../store/openStore.ts'
import { findUncertainFiles } from './findUncertainFiles.ts'
import { testRepository } from './testRepository.ts'

type Call = { type?: string; payload?: object; thread?: string; parent?: string; from?: number; to?: number }

/** The start and the end of each call are given in seconds, counted from the last change of the file. */
async function isUncertain(calls: readonly Call[], { isMoved = false, cutAt = Infinity } = {}) {
  const folder = testRepository({ a: '' })
  const path = 'src/a.ts'
  folder.write({ [isMoved ? 'former/a.ts' : path]: '' })
  await wait(20)
  const since = new Date(Date.now() - (isMoved ? 0 : 60_000))
  if (isMoved) renameSync(join(folder.path, 'former'), join(folder.path, 'src'))
  const at = lstatSync(join(folder.path, isMoved ? 'src' : path)).ctimeMs
  const store = openStore(':memory:')
  const insert = (table: string, id: string, record: object) =>
    store
      .prepare(`INSERT INTO ${table} (id, position, record) VALUES (?, 0, ?)`)
      .run(id, JSON.stringify(record))
  insert('projects', 'whole', { location: folder.location })
  insert('projects', 'part', { location: { kind: 'posix', path: join(folder.path, 'src') } })
  const inner = join(folder.path, 'worktrees/1')
  folder.git('worktree', 'add', '--quiet', inner)
  for (const [id, projectId, worktreePath] of [
    ['own', 'whole'],
    ['other', 'whole'],
    ['inPart', 'part'],
    ['apart', 'whole', inner],
  ])
    insert('threads', id!, { projectId, agentKind: 'claude', worktreePath })
  const add = store.prepare(
    `INSERT INTO items (thread_id, position, id, type, state, parent_item_id, payload, started_at)
     VALUES (?, ?, ?, ?, 'completed', ?, ?, ?)`,
  )
  const end = store.prepare('INSERT INTO call_ends SELECT max(key), ?, ? FROM items')
  for (const [index, call] of calls.entries()) {
    const { type = 'command_execution', payload = {}, thread: id = 'own', parent = null } = call
    const [startedAt, endedAt] = [call.from ?? -5, call.to ?? 5].map((seconds) => at + seconds * 1000)
    add.run(id, index, `${index}`, type, parent, JSON.stringify(payload), startedAt!)
    if (type !== 'question_answer') end.run(id, endedAt!)
  }
  const turn = { thread_id: 'own', created_at: since.toISOString(), cutAt: at + cutAt }
  const found = await findUncertainFiles(store, folder.path, turn, [{ path }, { path: 'deleted' }])
  expect(found).toEqual(found.length > 0 ? [path] : [])
  return found.length > 0
}

const edit = (path: string) => ({ type: 'file_change', payload: { changes: [{ path }] } })

it.each<[string, boolean, Call[]]>([
  ['during a command', false, [{}]],
  ['just before the host learned of a command', false, [{ from: 0.5 }]],
  ['right after a command', true, [{ to: -0.5 }]],
  ['between two commands', true, [{ to: -1 }, { from: 2 }]],
  ['during a command that still waits for permission', true, [{ payload: { isUnanswered: true } }]],
  ['while the agent waits for an answer', true, [{ type: 'tool_call' }, { type: 'question_answer' }]],
  ['while the agent reads', true, [{ type: 'tool_call', payload: { kind: 'read' } }]],
  ['while a sub-agent thinks', true, [{ type: 'tool_call' }, { parent: '0', to: -1 }]],
  ['during an edit of this file', false, [edit('/link/to/project/src/a.ts')]],
  ['right after an edit of this file', false, [{ ...edit('src/a.ts'), to: -0.5 }]],
  ['a while after an edit of this file', true, [{ ...edit('src/a.ts'), to: -2 }]],
  ['during an edit of this file on Windows', false, [edit('C:\\project\\src\\a.ts')]],
  ['during an edit of another file', true, [edit('/project/src/aa.ts'), edit('/project/a.ts')]],
  ["during an edit of this file and another agent's command", false, [edit('src/a.ts'), { thread: 'other' }]],
  ["during a command and another agent's command", true, [{}, { thread: 'other' }]],
  [
    "during a command and another agent's command, after an edit of this file",
    false,
    [{ ...edit('src/a.ts'), from: -30, to: -20 }, {}, { thread: 'other' }],
  ],
  [
    "during a command and another agent's command, after both have edited this file",
    true,
    [
      { ...edit('src/a.ts'), from: -30, to: -20 },
      { ...edit('src/a.ts'), thread: 'other', from: -30, to: -20 },
      {},
      { thread: 'other' },
    ],
  ],
  [
    "during another agent's command, after an edit of this file",
    true,
    [{ ...edit('src/a.ts'), from: -30, to: -20 }, { thread: 'other' }],
  ],
  ['during a command and that of an agent in another project', true, [{}, { thread: 'inPart' }]],
  [
    "during a command and another agent's edit of another file",
    false,
    [{}, { thread: 'other', ...edit('b') }],
  ],
  ["during a command and just before another agent's command", false, [{}, { thread: 'other', from: 0.5 }]],
  ["during a command and another worktree's command", false, [{}, { thread: 'apart' }]],
  ['by an agent that never reports calls', false, []],
  ['by an agent that has reported calls elsewhere', true, [{ thread: 'apart', to: -100, from: -200 }]],
])('decides whether others may have changed a file %s: %s', async (_when, expected, calls) => {
  expect(await isUncertain(calls)).toBe(expected)
})

it('uses the time at which a folder was moved for the files in it', async () => {
  expect(await isUncertain([{}], { isMoved: true })).toBe(false)
  expect(await isUncertain([{ from: 2 }], { isMoved: true })).toBe(true)
})

it("doesn't attribute changes to an agent that had already been killed", async () => {
  expect(await isUncertain([{}], { cutAt: -1 })).toBe(true)
})
