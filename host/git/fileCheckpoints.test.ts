import { readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import { createThreadStateStore } from '../history/threadStateStore.ts'
import { openStore } from '../store/openStore.ts'
import { config, driveThread, script } from '../testing/driveThread.ts'
import { FileCheckpoints } from './fileCheckpoints.ts'
import { snapshotFolder } from './snapshotFolder.ts'
import { hostForFolders, testFolder, testRepository } from './testRepository.ts'

const { host, call } = hostForFolders()

it('restores files as they were at a message, but leaves ignored files and commits alone', async () => {
  const folder = testRepository({
    kept: 'one\n',
    gone: 'one\n',
    'app/[id]': 'one\n',
    '.gitignore': 'ignored',
  })
  const projectLocation = folder.location
  folder.write({ kept: 'before\n', 'new/file': 'before\n', ignored: 'mine\n' })
  const at = { threadId: 't/1', projectLocation }
  const { checkpoint } = await call('createFileCheckpoint', { ...at, checkpointItemId: 'message 1' })

  folder.write({
    kept: 'after\n',
    'new/file': 'after\n',
    'other/new': 'after\n',
    'app/[id]': 'after\n',
    ignored: 'after\n',
  })
  folder.git('rm', '--quiet', 'gone')
  folder.git('commit', '--quiet', '--message=by the agent')
  const turn = await call('finalizeFileCheckpoint', {
    ...at,
    checkpointItemId: 'answer 1',
    baseCheckpointItemId: 'message 1',
  })
  const { checkpoints, turns } = await call('listFileCheckpoints', { threadId: 't/1' })
  expect(checkpoints).toEqual([checkpoint])
  expect(turns).toEqual([turn.checkpoint])
  expect(turns[0]).toMatchObject({ baseCheckpointItemId: 'message 1' })

  const head = folder.git('rev-parse', 'HEAD')
  await call('restoreFileCheckpoint', { ...at, checkpointItemId: 'message 1' })
  const read = ['kept', 'gone', 'new/file', 'other/new', 'app/[id]', 'ignored'].map((path) =>
    folder.read(path),
  )
  expect(read).toEqual(['before\n', 'one\n', 'before\n', undefined, 'one\n', 'after\n'])
  expect(folder.git('rev-parse', 'HEAD')).toBe(head)
  expect(folder.git('log', '--all', '--format=%s').trim().split('\n')).toEqual(['by the agent', 'first'])
  // Git's garbage collection must keep the checkpoints while the thread exists.
  folder.git('gc', '--quiet', '--prune=now')
  await call('restoreFileCheckpoint', { ...at, checkpointItemId: 'answer 1' })
  expect(folder.read('other/new')).toBe('after\n')
})

it('a turn whose end is reported late does not include changes made after the next message', async () => {
  const folder = testRepository({ a: '1' })
  const at = { threadId: 't2', projectLocation: folder.location }
  const create = async (checkpointItemId: string) =>
    (await call('createFileCheckpoint', { ...at, checkpointItemId })).checkpoint.commit
  const first = await create('m1')
  folder.write({ a: '2' })
  expect(await create('m1')).toBe(first)
  const second = await create('m2')
  folder.write({ a: '3' })
  const late = await call('finalizeFileCheckpoint', {
    ...at,
    checkpointItemId: 'a1',
    baseCheckpointItemId: 'm1',
  })
  expect(late.checkpoint.commit).toBe(second)
})

it("reverts only files that the agent's turns have changed, and can undo that", async () => {
  const folder = testRepository({ code: 'one\n', 'my notes': 'one\n', gone: 'one\n' })
  const threadId = 't4'
  const checkpoints = new FileCheckpoints(openStore(':memory:'))
  const turn = async (message: string, files: Record<string, string>) => {
    await checkpoints.create(folder.path, threadId, message)
    folder.write(files)
    const end = checkpoints.endTurn(folder.path, threadId)
    await wait(20) // File timestamps may lag slightly behind the clock.
    folder.write({ 'mine/at once': 'mine\n' })
    await end
  }
  await turn('m1', { code: 'by the agent\n', 'made/by agent': 'x' })
  folder.write({ 'my notes': 'mine\n', 'mine/too': 'mine\n' })
  await turn('m2', { 'made/by agent': 'y', 'made/also': 'z' })
  rmSync(join(folder.path, 'gone'))
  folder.write({ 'mine/last': 'mine\n' })

  const files = ['code', 'made/also', 'made/by agent']
  expect(await checkpoints.filesToRevert(folder.path, threadId, 'm1')).toMatchObject({
    files,
    withOthersWork: [],
  })
  const reverted = await checkpoints.revert(folder.path, threadId, 'm1')
  expect(reverted?.files).toEqual(files)
  expect(folder.git('status', '--porcelain', '--untracked-files=all')).toBe(
    ' D gone\n M "my notes"\n?? "mine/at once"\n?? mine/last\n?? mine/too\n',
  )

  // Files that were changed after the revert must stay as they are when it is undone.
  folder.write({ code: 'mine by now\n' })
  const broughtBack = checkpoints.restore(folder.path, threadId, reverted!.copyItemId!)
  await expect(broughtBack).rejects.toThrow(/left as they are:\ncode$/)
  const again = checkpoints.restore(folder.path, threadId, reverted!.copyItemId!)
  await expect(again).rejects.toThrow(/left as they are:\ncode$/)
  expect([...files, 'mine/last'].map((path) => folder.read(path))).toEqual([
    'mine by now\n',
    'z',
    'y',
    'mine\n',
  ])
})

it("a revert to a refused message keeps the user's changes since then", async () => {
  const folder = testRepository({ code: 'one\n', notes: 'one\n' })
  const checkpoints = new FileCheckpoints(openStore(':memory:'))
  await checkpoints.create(folder.path, 't16', 'refused')
  folder.write({ notes: 'mine\n' })
  await checkpoints.create(folder.path, 't16', 'm1')
  folder.write({ code: 'by the agent\n' })
  await checkpoints.endTurn(folder.path, 't16')
  expect(await checkpoints.filesToRevert(folder.path, 't16', 'refused')).toMatchObject({ files: ['code'] })
})

it.each(['again', 'with the next one'])(
  'a revert keeps what the user changed before an undelivered message was sent %s',
  async (how) => {
    const folder = testRepository({ code: 'one\n', notes: 'one\n' })
    const store = openStore(':memory:')
    const checkpoints = new FileCheckpoints(store)
    await checkpoints.create(folder.path, 't17', 'unsent')
    const input = { prompt: 'Bake', config }
    createThreadStateStore(store).write('t17', { unheard: [{ itemId: 'unsent', input, isGivenUp: true }] })
    folder.write({ notes: 'mine\n' })
    await checkpoints.create(folder.path, 't17', how === 'again' ? 'unsent' : 'm1')
    folder.write({ code: 'by the agent\n' })
    await checkpoints.endTurn(folder.path, 't17')
    const said =
      "INSERT INTO items (thread_id, position, id, type, state, payload) VALUES ('t17', 1, 'unsent', '', '', '')"
    store.prepare(said).run()
    expect(await checkpoints.filesToRevert(folder.path, 't17', 'unsent')).toMatchObject({ files: ['code'] })
  },
)

it("reverts only the agent's lines in files that the user also edited, if they can be separated", async () => {
  const lines = (...changes: [number, string][]) => {
    const text = Array.from({ length: 12 }, (_line, index) => `${index}`)
    for (const [index, line] of changes) text[index] = line
    return `${text.join('\n')}\n`
  }
  const folder = testRepository({ 'app/my code.ts': lines(), 'app/touching': '1\n', 'app/own': '1\n' })
  const app = testFolder(join(folder.path, 'app'))
  const checkpoints = new FileCheckpoints(openStore(':memory:'))
  const turn = async (message: string, files: Record<string, string>) => {
    await checkpoints.create(app.path, 't15', message)
    folder.write(files)
    await checkpoints.endTurn(app.path, 't15')
  }
  // The first turn changes no files. So what the user writes next is older than the agent's first change, and
  // the revert must keep it.
  await turn('m0', {})
  folder.write({ 'app/touching': '1\nmine\n', 'app/new': 'mine\n' })
  const first = { 'app/touching': 'agent\n', 'app/own': 'agent\n', 'app/new': 'agent\n' }
  await turn('m1', { 'app/my code.ts': lines([0, 'agent']), 'app/made': 'agent\n', ...first })
  folder.write({ 'app/my code.ts': lines([0, 'agent'], [4, 'mine – äöü']) })
  await turn('m2', { 'app/my code.ts': lines([0, 'agent'], [4, 'mine – äöü'], [8, 'agent']) })
  folder.write({
    'app/my code.ts': lines([0, 'agent'], [4, 'mine – äöü'], [8, 'agent'], [11, 'mine']),
    'app/touching': 'agent and me\n',
    'app/made': 'agent\nmine\n',
  })
  const names = ['my code.ts', 'touching', 'own', 'new']
  const read = () => names.map((name) => app.read(name))
  const present = read()

  const { withOthersWork } = await checkpoints.filesToRevert(app.path, 't15', 'm0')
  expect(withOthersWork).toEqual(['made', 'touching'])
  const reverted = await checkpoints.revert(app.path, 't15', 'm0')
  expect(read()).toEqual([lines([4, 'mine – äöü'], [11, 'mine']), '1\nmine\n', '1\n', 'mine\n'])
  await checkpoints.restore(app.path, 't15', reverted!.copyItemId!)
  expect(read()).toEqual(present)
})

it("reverts the agent's edits, but not what the user saved in the editor during the turn", async () => {
  const files = { mine: '1\n', shared: '1\n\n\n\n2\n', gone: '1\n', agents: '1\n' }
  const folder = testRepository({
    ...files,
    'parts/plain': '1\n',
    'parts/agents': '1\n',
    '.gitignore': '.env',
  })
  folder.write({ '.env': 'mine\n' })
  symlinkSync('/dev/zero', join(folder.path, 'endless'))
  const project = await host().client.post<{ project: Project }>('/api/projects/command', {
    kind: 'add-existing',
    path: folder.path,
  })
  const steps = script(
    { run: 'echo agent | tee agents > parts/agents; sed -i 1s/1/agent/ shared' },
    { run: 'until [ -e .git/seen ]; do sleep 0.1; done; echo more >> agents' },
  )
  const start = {
    projectId: project.project.id,
    config: { ...config, approvalPolicy: 'bypass' },
    userMessageItemId: 'm1',
  }
  const thread = await driveThread(host().client, steps, start)
  await expect.poll(() => folder.read('shared')).toMatch('agent')
  const save = async (path: string, content: string) => {
    const at = { projectLocation: folder.location, path }
    const { modifiedAtMs: baseModifiedAtMs } = await call('readProjectFile', at)
    await call('writeProjectFile', { ...at, content, baseModifiedAtMs })
  }
  await save('mine', 'mine\n')
  await save('shared', 'agent\n\n\n\nmine\n')
  const { location: projectLocation } = folder
  for (const path of ['gone', 'endless']) await call('deleteProjectEntry', { projectLocation, path })
  await call('createProjectEntry', { projectLocation, path: 'new', type: 'file' })
  await call('renameProjectEntry', { projectLocation, path: 'parts', nextName: 'pieces' })
  // Git no longer ignores the file under its new name.
  await call('renameProjectEntry', { projectLocation, path: '.env', nextName: 'example.env' })
  folder.write({ '.git/seen': '' })
  await thread.until('finished')
  const at = { threadId: thread.threadId, checkpointItemId: 'm1' }
  const found = await call('listFilesToRevert', { ...at, projectLocation })
  expect(found).toMatchObject({ files: ['agents', 'pieces/agents', 'shared'], withOthersWork: [] })
  await thread.post('checkpoint-revert', { ...at, operationKey: 'k', files: ['shared', 'pieces/agents'] })
  const read = ['mine', 'shared', 'gone', 'new', 'agents'].map((path) => folder.read(path))
  expect(read).toEqual(['mine\n', '1\n\n\n\nmine\n', undefined, '', 'agent\nmore\n'])
  const moved = ['pieces/plain', 'pieces/agents', 'parts/agents'].map((path) => folder.read(path))
  expect(moved).toEqual(['1\n', '1\n', undefined])
})

it("reverts only what is surely the agent's work, and keeps a copy of it", async () => {
  const folder = testRepository({ code: 'one\n', notes: 'one\n', both: 'one\n' })
  const { client } = host()
  const command = { kind: 'add-existing', path: folder.path }
  const { project } = await client.post<{ project: Project }>('/api/projects/command', command)
  const steps = script(
    { run: 'sed -i s/one/agent/ code both; mkdir new; mv notes new' },
    { run: 'echo agent > last' },
  )
  const start = { projectId: project.id, userMessageItemId: 'm1' }
  const thread = await driveThread(client, steps, start)
  await thread.until('needs_approval')
  await thread.answer('allow')
  await expect.poll(() => folder.read('new/notes')).toBe('one\n')
  await thread.until('needs_approval')
  folder.write({ both: 'agent\nmine\n', mine: 'mine\n' })
  const bypass = { projectId: project.id, config: { ...config, approvalPolicy: 'bypass' } }
  await (await driveThread(client, script({ run: 'echo other > theirs' }), bypass)).until('finished')
  // Changes right before a call count as made by it.
  await wait(1100)
  await thread.answer('allow')
  await thread.until('finished')

  const at = { threadId: thread.threadId, checkpointItemId: 'm1' }
  const [files, left] = [
    ['code', 'last', 'new/notes', 'notes'],
    ['both', 'mine', 'theirs'],
  ]
  const found = await call('listFilesToRevert', { ...at, projectLocation: folder.location })
  expect(found).toMatchObject({ files: [...files, ...left].sort(), withOthersWork: left })
  expect(await thread.post('checkpoint-revert', { ...at, operationKey: 'k' })).toMatchObject({ files, left })
  const read = () => ['code', 'both', 'mine', 'theirs', 'last', 'notes'].map(folder.read)
  expect(read()).toEqual(['one\n', 'agent\nmine\n', 'mine\n', 'other\n', undefined, 'one\n'])
  const copy = folder.git('for-each-ref', '--format=%(objectname)', 'refs/quorvane/copies').trim()
  folder.git('stash', 'apply', copy)
  expect(read()).toEqual(['agent\n', 'agent\nmine\n', 'mine\n', 'other\n', 'agent\n', undefined])
})

// If Git doesn't ignore installed packages, the user is asked about thousands of files.
const packages = Array.from({ length: 3000 }, (_package, index) => `node_modules/package-${index}`)

it.each([
  ['is also reverted', { files: ['code', ...packages], kept: ['kept'] }, ['code', 'since'], ['notes']],
  ['stays if the user keeps all files', { files: [], kept: ['code', 'kept'] }, [], ['notes', 'since']],
])('what the agent changed after the user was asked %s', async (_outcome, choice, files, left) => {
  const folder = testRepository({ code: 'one\n', kept: 'one\n', since: 'one\n' })
  const { client } = host()
  const command = { kind: 'add-existing', path: folder.path }
  const { project } = await client.post<{ project: Project }>('/api/projects/command', command)
  const steps = script(
    { run: 'echo agent | tee code > kept' },
    { run: 'echo agent > since' },
    { run: 'never allowed' },
  )
  const thread = await driveThread(client, steps, { projectId: project.id, userMessageItemId: 'm1' })
  await thread.until('needs_approval')
  await thread.answer('allow')
  await expect.poll(() => folder.read('kept')).toBe('agent\n')
  await thread.until('needs_approval')
  folder.write({ notes: 'mine\n' })
  // Changes right before a call count as made by it.
  await wait(1100)
  await thread.answer('allow')
  await expect.poll(() => folder.read('since')).toBe('agent\n')
  const revert = { checkpointItemId: 'm1', operationKey: 'k', ...choice }
  expect(await thread.post('checkpoint-revert', revert)).toMatchObject({ files, left })
  expect(['code', 'kept', 'since'].filter((path) => folder.read(path) === 'one\n')).toEqual(files)
})

it("says which of the agent's changes were already pushed", async () => {
  // Give the first commit an old date: Git can't tell which of two commits is newer if both were made within
  // the same second.
  vi.stubEnv('GIT_COMMITTER_DATE', '2026-01-01T00:00:00Z')
  const remote = testRepository({ a: '1', b: '1' })
  vi.unstubAllEnvs()
  const folder = testFolder()
  folder.git('clone', '--quiet', remote.path, '.')
  const checkpoints = new FileCheckpoints(openStore(':memory:'))
  await checkpoints.create(folder.path, 't17', 'm1')
  folder.write({ a: 'agent' })
  folder.git('-c', 'user.name=x', '-c', 'user.email=x@x', 'commit', '--quiet', '--all', '--message=pushed')
  folder.git('push', '--quiet', 'origin', 'HEAD:agent')
  folder.write({ b: 'agent' })
  await checkpoints.endTurn(folder.path, 't17')
  const found = await checkpoints.filesToRevert(folder.path, 't17', 'm1')
  expect(found).toMatchObject({ files: ['a', 'b'], pushed: ['a'] })
})

it('a revert keeps and lists files that were changed after the host was killed', async () => {
  const folder = testRepository({ code: 'one\n', notes: 'one\n' })
  const checkpoints = new FileCheckpoints(openStore(':memory:'))
  await checkpoints.create(folder.path, 't14', 'm1')
  folder.write({ code: 'by the agent\n' })
  await wait(20)
  const killedAt = new Date().toISOString()
  await wait(20)
  folder.write({ notes: 'mine\n' })
  await checkpoints.endCutTurn(folder.path, 't14', killedAt)
  const reverted = await checkpoints.revert(folder.path, 't14', 'm1')
  expect(reverted).toMatchObject({ files: ['code'], left: ['notes'] })
  expect(folder.read('notes')).toBe('mine\n')
})

it('a revert and its undo skip files that are now ignored or too large', async () => {
  const folder = testRepository({ code: 'one\n', kept: 'one\n' })
  const checkpoints = new FileCheckpoints(openStore(':memory:'))
  folder.write({ '.env': 'A=1\n', data: 'small', 'old.log': 'one\n' })
  await checkpoints.create(folder.path, 't8', 'm1')
  folder.git('rm', '--quiet', '--cached', 'kept')
  folder.write({ code: 'by the agent\n', data: 'small too', '.gitignore': '.env\nkept\n*.log\n' })
  rmSync(join(folder.path, 'old.log'))
  await checkpoints.endTurn(folder.path, 't8')
  const large = 'x'.repeat(21 * 1024 * 1024)
  folder.write({ '.env': 'A=1\nKEY=mine\n', data: large, kept: 'mine\n' })

  const read = () => ['.env', 'kept', 'code', 'old.log'].map((path) => folder.read(path))
  const reverted = await checkpoints.revert(folder.path, 't8', 'm1')
  expect(reverted).toMatchObject({ files: ['.gitignore', 'code', 'old.log'], left: ['.env', 'data', 'kept'] })
  expect(read()).toEqual(['A=1\nKEY=mine\n', 'mine\n', 'one\n', 'one\n'])
  // Files that were ignored during the revert stay as they are when it is undone, even if they are no longer
  // ignored.
  folder.write({ '.env': 'A=2\n' })
  await checkpoints.restore(folder.path, 't8', reverted!.copyItemId!)
  expect(read()).toEqual(['A=2\n', 'mine\n', 'by the agent\n', undefined])
  expect(folder.read('data')).toHaveLength(large.length)
})

it.each([
  ['', []],
  [', even after a steering message', ['m2']],
])("reverts a turn's changes in the worktree to which its agent moved%s", async (_how, steering) => {
  const folder = testRepository({ code: 'one\n' })
  const store = openStore(':memory:')
  const said =
    "INSERT INTO items (thread_id, position, id, type, state, payload) VALUES ('t6', 1, 'm1', '', '', '')"
  store.prepare(said).run()
  const checkpoints = new FileCheckpoints(store)
  folder.write({ 'my notes': 'mine\n' })
  await checkpoints.create(folder.path, 't6', 'm1')
  for (const message of steering) await checkpoints.createDuringTurn(folder.path, 't6', message)
  const worktree = join(folder.path, '..', `${basename(folder.path)} moved`)
  folder.git('worktree', 'add', '--quiet', '-b', 'moved', worktree)
  const moved = checkpoints.moveTurn(worktree, 't6')
  // The agent doesn't wait for the checkpoint, and may already change files.
  writeFileSync(join(worktree, 'code'), 'by the agent\n')
  writeFileSync(join(worktree, 'new'), 'by the agent\n')
  await Promise.all([moved, checkpoints.endTurn(worktree, 't6')])
  expect((await checkpoints.revert(worktree, 't6', 'm1'))?.files).toEqual(['code', 'new'])
  expect(readFileSync(join(worktree, 'code'), 'utf8')).toBe('one\n')
  expect(readdirSync(worktree)).toEqual(['.git', 'code'])
})

it.each(['ended', 'was killed'])(
  'does not revert what the user wrote after the host %s in the middle of a turn',
  async (how) => {
    const folder = testRepository({ code: 'one\n', notes: 'one\n' })
    const { client, dataDir, restart } = host()
    const command = { kind: 'add-existing', path: folder.path }
    const { project } = await client.post<{ project: Project }>('/api/projects/command', command)
    const thread = await driveThread(client, script({ say: 'Hello' }), { projectId: project.id })
    await thread.until('finished')
    const checkpointItemId = 'm1'
    const at = { threadId: thread.threadId, projectLocation: folder.location }
    await call('createFileCheckpoint', { ...at, checkpointItemId })
    await thread.post('send', {
      prompt: script({ run: 'echo by the agent > code' }, { wait: 60_000 }),
      config: { ...config, approvalPolicy: 'bypass' },
      userMessageItemId: checkpointItemId,
    })
    await expect.poll(() => folder.read('code')).toBe('by the agent\n')

    const ends = () => folder.git('for-each-ref', '--format=%(refname)', 'refs/quorvane/*/end/*')
    await restart(() => {
      if (how === 'ended') return folder.write({ notes: 'mine\n' })
      const store = openStore(join(dataDir, 'quorvane.sqlite'))
      store.prepare("DELETE FROM file_checkpoints WHERE moment = 'end'").run()
      store.close()
      folder.git('update-ref', '-d', ends().trim())
    })
    await expect.poll(ends).not.toBe('')
    folder.write({ notes: 'mine\n' })
    const reverted = await thread.post('checkpoint-revert', { checkpointItemId, operationKey: 'k' })
    expect(reverted).toMatchObject({ files: ['code'] })
    expect(folder.read('notes')).toBe('mine\n')
  },
)

it('reverts only what the agent did after it read a steering message', async () => {
  const folder = testRepository({ code: 'one\n', more: 'one\n' })
  const { client } = host()
  const command = { kind: 'add-existing', path: folder.path }
  const { project } = await client.post<{ project: Project }>('/api/projects/command', command)
  const write = (file: string) => `echo by the agent > ${file}`
  const until = (sign: string) => `until [ -e .git/${sign} ]; do sleep 0.1; done`
  const steps = [{ run: write('code') }, { listen: 10 }, { run: until('steered') }, { listen: 10 }]
  const thread = await driveThread(client, script(...steps, { run: `${until('kept')}; ${write('more')}` }), {
    projectId: project.id,
    config: { ...config, approvalPolicy: 'bypass' },
  })
  const items = async () => JSON.stringify((await thread.history()).runtimeItems)
  await expect.poll(items).toContain('"Listen"')
  await thread.post('steer/set', { prompt: 'Go on', config, userMessageItemId: 'steers' })
  folder.write({ '.git/steered': '' })
  const { threadId } = thread
  await expect.poll(() => call('listFileCheckpoints', { threadId })).toMatchObject({ checkpoints: [{}] })
  folder.write({ '.git/kept': '' })
  await thread.until('finished')
  await wait(20) // File timestamps may lag slightly behind the clock.
  folder.write({ notes: 'mine\n' })
  const revert = { checkpointItemId: 'steers', operationKey: 'k' }
  expect(await thread.post('checkpoint-revert', revert)).toMatchObject({ files: ['more'] })
  expect(['code', 'more', 'notes'].map(folder.read)).toEqual(['by the agent\n', 'one\n', 'mine\n'])
})

it("keeps the user's files when an agent returns from its worktree in the middle of a turn", async () => {
  const folder = testRepository({ 'part/code': 'one\n' })
  const part = join(folder.path, 'part')
  const checkpoints = new FileCheckpoints(openStore(':memory:'))
  await checkpoints.create(part, 't7', 'm1')
  folder.write({ 'part/code': 'mine\n', 'part/notes': 'mine\n' })
  await checkpoints.moveTurn(part, 't7')
  folder.write({ 'part/new': 'by the agent\n' })
  await checkpoints.endTurn(part, 't7')
  await checkpoints.revert(part, 't7', 'm1')
  expect(readdirSync(part)).toEqual(['code', 'notes'])
  expect(folder.read('part/code')).toBe('mine\n')
})

it('does not revert commits of others that a rebase brought in during the turn', async () => {
  const folder = testRepository({ a: '1', b: '1', c: '1', d: '1' })
  const checkpoints = new FileCheckpoints(openStore(':memory:'))
  const commit = (files: Record<string, string>) => {
    folder.write(files)
    folder.git('add', '.')
    folder.git('commit', '--quiet', '--message=more')
  }
  folder.git('checkout', '--quiet', '-b', 'others')
  commit({ a: 'theirs', b: 'theirs', new: 'theirs' })
  folder.git('checkout', '--quiet', '-')
  await checkpoints.create(folder.path, 't5', 'm1')
  commit({ c: 'committed by the agent' })
  folder.git('rebase', '--quiet', 'others')
  folder.write({ b: 'by the agent', d: 'by the agent' })
  await checkpoints.endTurn(folder.path, 't5')
  expect(await checkpoints.filesToRevert(folder.path, 't5', 'm1')).toMatchObject({ files: ['b', 'c', 'd'] })
})

it('snapshots a file that was changed to the same length right after a commit', async () => {
  for (const text of ['2', '3', '4', '5']) {
    const folder = testRepository({ a: '1' })
    folder.write({ a: text })
    const { tree } = await snapshotFolder(folder.path)
    expect(folder.git('show', `${tree}:a`)).toBe(text)
  }
})

it('reads the list of ignored files of the latest checkpoint only, not of all earlier ones', async () => {
  const folder = testRepository({ '.gitignore': '*.log', 'one.log': '' })
  const store = openStore(':memory:')
  let read: unknown[] = []
  const noted = <T>(rows: T) => (read.push(rows), rows)
  const checkpoints = new FileCheckpoints({
    ...store,
    prepare(sql) {
      const statement = store.prepare(sql)
      return {
        run: (...values) => statement.run(...values),
        get: (...values) => noted(statement.get(...values)),
        all: (...values) => noted(statement.all(...values)),
      }
    },
  })
  for (const message of ['m1', 'm2', 'm3']) await checkpoints.create(folder.path, 't10', message)
  read = []
  await checkpoints.endTurn(folder.path, 't10')
  expect(checkpoints.list('t10').checkpoints).toHaveLength(3)
  // Only the new checkpoint's list of ignored files is read, not those of earlier messages.
  expect(JSON.stringify(read).split('one.log')).toHaveLength(2)
})

it('deletes the checkpoints of removed threads, and tries again if Git failed', async () => {
  const folder = testRepository({ a: '1' })
  const checkpoints = new FileCheckpoints(openStore(':memory:'))
  const threads = ['t11', 't12']
  for (const threadId of threads) {
    for (const message of ['m1', 'm2']) await checkpoints.create(folder.path, threadId, message)
  }
  const kept = () => folder.git('for-each-ref', '--format=%(refname)', 'refs/quorvane').split('\n').length - 1
  expect(kept()).toBe(4)
  const forget = () => Promise.all(threads.map((threadId) => checkpoints.forget(threadId)))

  const head = folder.read('.git/HEAD')!
  folder.write({ '.git/HEAD': 'broken' })
  await expect(forget()).rejects.toThrow('Not a git repository')
  folder.write({ '.git/HEAD': head })
  expect(checkpoints.removedBefore('2000')).toEqual([])
  expect(checkpoints.removedBefore('9999')).toEqual(threads)

  await forget()
  expect(kept()).toBe(0)
  expect(checkpoints.removedBefore('9999')).toEqual([])
})

it('deletes checkpoints up to and including a given moment', async () => {
  const folder = testRepository({ a: '1' })
  const checkpoints = new FileCheckpoints(openStore(':memory:'))
  for (const message of ['m1', 'm2', 'm3']) await checkpoints.create(folder.path, 't13', message)
  const kept = () => checkpoints.list('t13').checkpoints
  await checkpoints.forget('t13', kept()[1]!.createdAt)
  expect(kept()).toMatchObject([{ checkpointItemId: 'm3' }])
})

it('creates no checkpoints outside a repository', async () => {
  const projectLocation = testFolder().location
  const asked = call('createFileCheckpoint', { threadId: 't3', projectLocation, checkpointItemId: 'm' })
  await expect(asked).rejects.toMatchObject({ status: 404 })
  expect(await call('listFileCheckpoints', { threadId: 't3' })).toEqual({ checkpoints: [], turns: [] })
})
