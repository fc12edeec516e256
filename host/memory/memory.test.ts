import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, onTestFinished, vi } from 'vitest'
import { installPracticeAgentAs, installStandInAgent } from '../../e2e/world/standInAgent.ts'
import type { HostContext } from '../hostContext.ts'
import { openStore } from '../store/openStore.ts'
import { driveThread, script } from '../testing/driveThread.ts'
import { startTestHost } from '../testing/startTestHost.ts'
import { createMemories, type MemoryDraft } from './memories.ts'
import { memoryBriefing } from './memoryBriefing.ts'
import { tidyMemories } from './tidyMemories.ts'

const draft = (text: string, more: Partial<MemoryDraft> = {}): MemoryDraft => ({
  scope: 'global',
  category: 'feedback',
  summary: text,
  body: text,
  polarity: 'positive',
  pinned: false,
  ...more,
})

function memoriesWith(...texts: string[]) {
  const store = openStore(':memory:')
  const memories = createMemories(store)
  for (const text of texts) memories.save(draft(text))
  const listed = () => memories.entries().map(({ body }) => body)
  const idOf = (text: string) => memories.entries().find(({ body }) => body === text)!.id
  return { ...memories, store, texts: listed, idOf }
}

it('syncs the notes of two hosts, and keeps the latest change to each note', () => {
  const a = memoriesWith('one', 'two', 'three')
  const b = memoriesWith('four')
  const [repoA, repoB] = [{ 'project-a': 'forge/bakery' }, { 'project-b': 'forge/bakery' }]
  a.save(draft('rye', { scope: 'project', projectId: 'project-a' }))
  a.save(draft('secret', { scope: 'project', projectId: 'unknown' }))
  const sync = () => {
    const told = b.merge(a.exportState(repoA), repoB)
    return [told, a.merge(b.exportState(repoB), repoA)]
  }
  sync()
  expect(b.entries('project-b').some(({ body }) => body === 'rye')).toBe(true)
  expect(b.texts()).not.toContain('secret')

  b.remove(b.idOf('one'))
  a.save(draft('two, but better', { id: a.idOf('two') }))
  a.save(draft('three by a', { id: a.idOf('three') }))
  b.save(draft('three by b', { id: b.idOf('three') }))
  sync()
  expect(sync()).toEqual([false, false])
  expect(a.texts().toSorted()).toEqual([...b.texts(), 'secret'].toSorted())
  expect(a.texts()).toEqual(expect.arrayContaining(['two, but better', 'three by b', 'four']))
  expect(a.texts()).not.toContain('one')
})

it('forgets deletions after a year, even if another host still reports them', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const [a, b] = [memoriesWith('one', 'two'), memoriesWith('three')]
  a.remove(a.idOf('one'))
  b.merge(a.exportState({}), {})
  vi.setSystemTime(Date.now() + 366 * 24 * 3_600_000)
  a.remove(a.idOf('two'))
  a.merge(b.exportState({}), {})
  const deletions = a.exportState({}).memories.filter(({ note }) => !note)
  expect([deletions.length, a.texts()]).toEqual([1, ['three']])
})

it('keeps both results when two hosts have merged the same note with different other notes', async () => {
  const [a, b] = [memoriesWith(), memoriesWith()]
  for (const text of ['rye', 'salt', 'yeast']) a.save(draft(text, { id: text, quote: text }))
  b.merge(a.exportState({}), {})
  const join = (host: typeof a, ...ids: string[]) => {
    const answer = JSON.stringify({ merge: [{ ids, text: ids.join(' and ') }] })
    return tidyMemories(host as unknown as HostContext, host, async () => answer, [])
  }
  await join(a, 'rye', 'salt')
  await join(b, 'rye', 'yeast')
  b.merge(a.exportState({}), {})
  a.merge(b.exportState({}), {})
  for (const { texts } of [a, b]) expect(texts().toSorted()).toEqual(['rye and salt', 'rye and yeast'])
})

it('keeps a note in its project when another host changes it, although two projects share a repository', () => {
  const [a, b] = [memoriesWith(), memoriesWith()]
  const [clones, repoB] = [{ first: 'forge/bakery', second: 'forge/bakery' }, { b: 'forge/bakery' }]
  a.save(draft('rye', { scope: 'project', projectId: 'first' }))
  b.merge(a.exportState(clones), repoB)
  b.save(draft('wheat', { id: b.idOf('rye'), scope: 'project', projectId: 'b' }))
  a.merge(b.exportState(repoB), clones)
  expect(a.entries('first').map(({ body }) => body)).toEqual(['wheat'])
})

it.each([
  ['before the project was added', {}],
  ['when only that host had the project', { 'remote:a:project:a': 'forge/bakery' }],
])('gives a project the notes that another host had sent %s', (_when, homes) => {
  const [a, b] = [memoriesWith(), memoriesWith()]
  const repoA = { a: 'forge/bakery' }
  a.save(draft('rye', { scope: 'project', projectId: 'a' }))
  b.merge(a.exportState(repoA), homes)
  b.merge(a.exportState(repoA), { b: 'forge/bakery' })
  expect(b.entries('b').map(({ body }) => body)).toEqual(['rye'])
})

it('gives agents the most important notes first, and limits their total length', () => {
  const memories = memoriesWith('new '.repeat(2900))
  memories.save(draft('pinned', { pinned: true }))
  const briefing = memoryBriefing(memories.entries())
  expect(briefing).toMatch(/- pinned\n- new/)
  memories.save(draft('word '.repeat(200), { pinned: true }))
  memories.save(draft('long '.repeat(3000), { pinned: true }))
  const full = memoryBriefing(memories.entries())!
  expect(full.length).toBeLessThan(12_100)
  for (const part of [/- long long .*…$/m, /- (?:word )+word$/m, /- pinned$/m]) expect(full).toMatch(part)
})

it("gives agents the user's own notes before learned ones", () => {
  const memories = memoriesWith('Bake with rye')
  for (let i = 0; i < 20; i++) memories.save(draft(`${i} ${'learned '.repeat(90)}`, { quote: 'learned' }))
  expect(memoryBriefing(memories.entries())).toMatch(/:\n\n- Bake with rye\n- \d+ learned/)
})

it('gives a project its notes back when it is removed and added again', () => {
  const memories = memoriesWith()
  memories.save(draft('rye', { scope: 'project', projectId: 'old' }))
  memories.leaveProject('old', '/code/bakery')
  memories.joinProject('other', '/code/tides')
  memories.joinProject('new', '/code/bakery')
  expect(memories.entries('new').map(({ body }) => body)).toEqual(['rye'])
})

const hosts = [await startTestHost(), await startTestHost()] as const
afterAll(() => Promise.all(hosts.map((host) => host.stop())))

it('gives a note once to each new thread, and syncs it only with hosts that share notes', async () => {
  const [host, other] = hosts
  await host.client.post('/api/memory/catalog', { action: 'save', entry: draft('Bakes with rye') })
  const echo = { prompt: script({ echo: true }) }
  const before = await driveThread(host.client, echo.prompt)
  await before.until('finished')
  expect((await before.lines()).join('\n')).not.toContain('Bakes with rye')

  for (const { client } of hosts) await client.post('/api/settings', { memory: { enabled: true } })
  const thread = await driveThread(host.client, echo.prompt)
  await thread.until('finished')
  await thread.send(echo.prompt)
  await expect.poll(async () => (await thread.lines()).length).toBeGreaterThan(3)
  expect((await thread.lines()).join('\n').match(/Bakes with rye/g)).toHaveLength(1)

  const state = await host.callAsWindow('memoryCommand', { action: 'sync-export', projectRepoKeys: {} })
  const sync = () => other.client.post('/api/memory/sync', state)
  expect(await sync()).toEqual({ synced: false })
  await other.client.post('/api/settings', { memory: { enabled: true, syncEnabled: true } })
  expect(await sync()).toMatchObject({ synced: true })
  const { result } = await other.client.post<{ result: unknown }>('/api/memory/catalog', {
    action: 'entries',
  })
  expect(result).toMatchObject([{ body: 'Bakes with rye' }])
})

it("omits notes from OpenCode's commands, which could run them in a shell", async () => {
  const bin = mkdtempSync(join(tmpdir(), 'quorvane-opencode-'))
  installPracticeAgentAs({ bin }, 'opencode')
  const host = await startTestHost({ agentPath: bin })
  try {
    await host.client.post('/api/settings', { memory: { enabled: true } })
    await host.client.post('/api/memory/catalog', { action: 'save', entry: draft('Bakes with rye') })
    const echo = script({ echo: true })
    const thread = await driveThread(host.client, `/files src\n${echo}`, { agentKind: 'opencode' })
    await thread.until('finished')
    const said = async () => (await thread.lines()).join('\n')
    expect(await said()).not.toMatch(/rye|quorvane-visual/)
    await thread.send(echo)
    await expect.poll(said).toMatch(/rye[^]*quorvane-visual/)
  } finally {
    await host.stop()
    rmSync(bin, { recursive: true })
  }
})

it('assigns a note from another host to the matching project on this host', async () => {
  const [host] = hosts
  const path = mkdtempSync(join(tmpdir(), 'quorvane-memory-'))
  onTestFinished(() => rmSync(path, { recursive: true }))
  const { project } = await host.client.post<{ project: { id: string } }>('/api/projects/command', {
    kind: 'add-existing',
    path,
  })
  const other = memoriesWith()
  other.save(draft('rye', { scope: 'project', projectId: 'theirs' }))
  await host.callAsWindow('memoryCommand', {
    action: 'sync-merge',
    state: other.exportState({ theirs: 'forge/bakery' }),
    projectRepoKeys: { [project.id]: 'forge/bakery', 'remote:desk:project:theirs': 'forge/bakery' },
  })
  const { result } = await host.client.post<{ result: { body: string }[] }>('/api/memory/catalog', {
    action: 'entries',
    projectId: project.id,
  })
  expect(result.map(({ body }) => body)).toContain('rye')
})

it('lets an agent merge duplicate notes, except pinned or typed ones, and can undo that', async () => {
  const bin = mkdtempSync(join(tmpdir(), 'quorvane-memory-'))
  const plan = {
    merge: [{ ids: ['a', 'a', 'b', 'pinned', 'typed'], text: 'Rye, at 220°' }],
    drop: ['pinned', 'typed', 'unknown'],
  }
  installStandInAgent({ bin }, 'opencode', { models: { one: 'One' }, says: `Sure: ${JSON.stringify(plan)}` })
  const host = await startTestHost({ agentPath: bin })
  const run = async (command: object) =>
    (await host.client.post<{ result: unknown }>('/api/memory/catalog', command)).result
  const notes = async () =>
    ((await run({ action: 'entries' })) as { body: string }[]).map(({ body }) => body).toSorted()
  try {
    await host.client.post('/api/settings', { memory: { dreamProvider: 'opencode', dreamModel: 'one' } })
    for (const [id, text] of [
      ['a', 'Rye'],
      ['b', 'Rye at 220°'],
    ])
      await run({ action: 'save', entry: draft(text!, { id, quote: text }) })
    await run({ action: 'save', entry: draft('Salt', { id: 'pinned', pinned: true, quote: 'Salt' }) })
    await run({ action: 'save', entry: draft('Yeast', { id: 'typed' }) })
    expect(await run({ action: 'dream' })).toEqual({ report: '2 joined, 0 dropped' })
    expect(await notes()).toEqual(['Rye, at 220°', 'Salt', 'Yeast'])
    await run({ action: 'save', entry: draft('Rye, at 230°', { id: 'a' }) })
    await run({ action: 'undo' })
    expect(await notes()).toEqual(['Rye', 'Rye at 220°', 'Rye, at 230°', 'Salt', 'Yeast'])

    const memory = { dreamProvider: 'auto', dreamModel: '' }
    await host.client.post('/api/settings', { memory, disabledAgents: ['opencode', 'practice'] })
    await expect(run({ action: 'dream' })).rejects.toMatchObject({ code: 'no_agent' })
  } finally {
    await host.stop()
    rmSync(bin, { recursive: true })
  }
})
