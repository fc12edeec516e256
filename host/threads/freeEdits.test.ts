/*
 * Checks which tool calls get a free edit, using real files in a temporary folder because the
 * check resolves links on disk. `ask` fills in the options and the free list, so each call only
 * varies its kind and paths. An undefined answer leaves the call to the user.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { allowFreeEdit } from './freeEdits.ts'

/**
 * The lasting option comes first, so expecting `once` proves that the choice goes by kind, not
 * position.
 */
const options = [
  { optionId: 'always', name: 'Always', kind: 'allow_always' },
  { optionId: 'once', name: 'Once', kind: 'allow_once' },
] as const

it('lets an agent edit only the listed files without asking', async () => {
  const cwd = mkdtempSync(join(tmpdir(), 'quorvane-edits-'))
  onTestFinished(() => rmSync(cwd, { recursive: true }))
  for (const name of ['a.ts', 'other.ts']) writeFileSync(join(cwd, name), '')
  // Although `link.ts` is listed as free, it resolves to `other.ts`, which isn't.
  symlinkSync(join(cwd, 'other.ts'), join(cwd, 'link.ts'))
  const ask = (toolCall: object) =>
    allowFreeEdit(
      { sessionId: 's', options: [...options], toolCall: { toolCallId: 'c', ...toolCall } },
      {
        cwd,
        freeEdits: ['a.ts', 'link.ts'],
      },
    )
  const at = (name: string) => ({ path: join(cwd, name) })
  const once = { outcome: { outcome: 'selected', optionId: 'once' } }
  expect(await ask({ kind: 'edit', locations: [at('a.ts')] })).toEqual(once)
  const content = [{ type: 'diff', newText: '', ...at('a.ts') }]
  expect(await ask({ kind: 'edit', content })).toEqual(once)
  for (const call of [
    { kind: 'edit', locations: [at('a.ts'), at('other.ts')] },
    { kind: 'edit', locations: [at('link.ts')] },
    { kind: 'edit', locations: [] },
    { kind: 'execute', locations: [at('a.ts')] },
    { kind: 'delete', locations: [at('a.ts')] },
    { content },
  ])
    expect(await ask(call), JSON.stringify(call)).toBeUndefined()
})
