/*
 * Moves threads into Git worktrees on a test host with scripted agents. The tests open a project,
 * let its agent finish one turn, then disturb a move: by a message, a taken branch, another agent,
 * an interrupt, a resource limit or a restart. Moves run in the background, so the tests poll the
 * thread's row, where `worktreeBranch` can appear before `worktreePath`, to act at the right
 * moment.
 */
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { hostForFolders, testFolder, testRepository } from '../git/testRepository.ts'
import { openStore } from '../store/openStore.ts'
import { config, driveThread, script } from '../testing/driveThread.ts'

const { host, call } = hostForFolders()

/**
 * `part` is the project's folder within the repository, by default the root. `row` fetches the
 * history anew at every call, so polling it sees the current state.
 */
async function openThread(part = '') {
  const folder = testRepository({ [join(part, 'flour.txt')]: 'rye' })
  const { client } = host()
  const added = { kind: 'add-existing', path: join(folder.path, part) }
  const { project } = await client.post<{ project: { id: string } }>('/api/projects/command', added)
  const start = { projectId: project.id, config: { ...config, approvalPolicy: 'bypass' } }
  const thread = await driveThread(client, script({ say: 'Hello' }), start)
  await thread.until('finished')
  return { folder, thread, row: async () => (await thread.history()).thread }
}

it('runs a message in the new worktree if it arrives while the thread is moving there', async () => {
  const { folder, thread, row } = await openThread()
  const submodule = testRepository({ 'salt.txt': 'sea' })
  // Git refuses by default to clone a submodule from a local path.
  const allow = ['-c', 'protocol.file.allow=always']
  folder.git(...allow, 'submodule', '--quiet', 'add', submodule.path, 'sea salt')
  folder.git('commit', '--quiet', '--message=salt')
  folder.write({ 'water.txt': 'warm', 'sea salt/salt.txt': 'rock' })

  const { threadId } = thread
  const move = { threadId, branch: 'rolls', startPoint: 'main', transferUncommitted: true }
  const moved = call('moveThreadToWorktree', move)
  // Waits until the move has begun, but not for its end, so that the message arrives in between.
  await expect.poll(row).toHaveProperty('worktreeBranch')
  await thread.post('send', {
    prompt: script({ run: 'pwd; cat water.txt' }),
    config: { ...config, approvalPolicy: 'bypass' },
  })
  expect(await moved).toEqual({ changesTransferred: true, submodulesLeft: ['sea salt'] })
  const { worktreePath } = await row()
  // The output of `pwd` and `cat` shows that the agent ran in the worktree, and only after
  // water.txt had been carried there.
  await expect.poll(async () => (await thread.lines()).at(-1)).toContain(`> ${worktreePath}\nwarm`)
  expect(folder.read('water.txt')).toBeUndefined()
  expect(folder.read('sea salt/salt.txt')).toBe('rock')
})

it("leaves a thread in its folder if the worktree can't be created", async () => {
  const { folder, thread, row } = await openThread()
  folder.git('branch', 'rolls')
  const move = { threadId: thread.threadId, branch: 'rolls', transferUncommitted: false }
  await expect(call('moveThreadToWorktree', move)).rejects.toThrow('rolls')
  expect(await row()).not.toHaveProperty('worktreeBranch')
  await thread.send(script({ say: 'Still here' }))
  await expect.poll(async () => (await thread.lines()).at(-1)).toBe('agent: Still here')
})

it('refuses to move uncommitted changes while another agent works in the same folder', async () => {
  const { folder, thread, row } = await openThread()
  const { client } = host()
  const other = await driveThread(client, script({ ask: 'May I?' }), {
    projectId: (await row()).projectId,
    title: 'Half done',
  })
  // An agent that waits for approval still counts as working in the folder, so both ways to take
  // the changes along must fail: a new worktree and a move.
  await other.until('needs_approval')
  folder.write({ 'dough.txt': 'half' })
  const move = { branch: 'rolls', transferUncommitted: true }
  const add = { ...move, projectLocation: folder.location, createBranch: true }
  await expect(call('gitAddWorktree', add)).rejects.toThrow('"Half done"')
  await thread.send(script({ wait: 60_000 }))
  await thread.until('working')
  await expect(call('moveThreadToWorktree', { ...move, threadId: thread.threadId })).rejects.toThrow(
    /"Half done" is waiting .* Answer or stop it first/,
  )
  expect(await row()).toMatchObject({ status: 'working' })
  expect(await row()).not.toHaveProperty('worktreeBranch')
  expect(folder.read('dough.txt')).toBe('half')

  await other.post('interrupt')
  await other.until('finished')
  // Only the other agent blocked the move. The thread's own turn doesn't, even if it is still
  // running.
  await call('moveThreadToWorktree', { ...move, threadId: thread.threadId })
  expect(folder.read('dough.txt')).toBeUndefined()
})

it('leaves the agent inactive if the user stops it during the move', async () => {
  const { thread, row } = await openThread()
  const move = { threadId: thread.threadId, branch: 'bagels', transferUncommitted: false }
  const moved = call('moveThreadToWorktree', move)
  await expect.poll(async () => (await row()).worktreeBranch).toBe('bagels')
  // The interrupt has to arrive before the move ends, or it would merely stop an agent that had
  // already restarted.
  await thread.post('interrupt')
  await moved
  expect((await row()).status).toBe('inactive')
})

it("shows why the agent can't restart after the move", async () => {
  const { folder, thread, row } = await openThread()
  const { client } = host()
  const { projectId } = await row()
  // The script works as a gate: it creates `begun`, then blocks until the test writes `go`.
  // Meanwhile the other agent takes the only slot, so the thread's agent finds none when the
  // script ends.
  const scripts = {
    setupScript: `touch ${folder.path}/begun; until test -e ${folder.path}/go; do sleep 0.1; done`,
  }
  await client.post('/api/projects/command', { kind: 'update', projectId, patch: { scripts } })
  const settings = host().settings()
  const limit = (maxActiveAgentSessions: number) =>
    host().callAsWindow('setSharedSettings', {
      ...settings,
      hostResourceAdmission: { ...settings.hostResourceAdmission, maxActiveAgentSessions },
    })
  await limit(1)
  // This call has to return while the setup script still runs, because `go` is only written
  // further down.
  await call('moveThreadToWorktree', {
    threadId: thread.threadId,
    branch: 'buns',
    transferUncommitted: false,
  })
  await expect.poll(() => folder.read('begun')).toBe('')
  const other = await driveThread(client, script({ silence: true }))
  await other.until('working')
  folder.write({ go: '' })
  await thread.until('error')
  expect((await row()).errorMessage).toMatch(/limit of running agents/)
  await other.post('close')
  await limit(0)
})

it.each([
  ['at the start', false],
  ['after the changes were moved', true],
])('finishes a move to a worktree that a host restart interrupted %s', async (_name, transferUncommitted) => {
  const { folder, thread, row } = await openThread('shop')
  const root = join(testFolder().path, 'rolls')
  // Recreates what a cut-off move leaves: a worktree that already holds the project's change. The
  // change in `lib` lies outside the project `shop`, so bringChanges finds the project folder
  // clean and doesn't take the dirty worktree for a partly failed move.
  if (transferUncommitted) {
    folder.git('worktree', 'add', '--quiet', '-b', 'rolls', root)
    testFolder(root).write({ 'shop/water.txt': 'warm' })
    folder.write({ 'lib/salt.txt': 'sea' })
  }
  await host().restart(() => {
    const store = openStore(join(host().dataDir, 'quorvane.sqlite'))
    const path = transferUncommitted ? join(root, 'shop') : undefined
    // JSON.stringify drops an undefined `path`, and makePlace then creates the worktree. With a
    // path, it continues in that folder.
    const newPlace = JSON.stringify({ createBranch: true, transferUncommitted, isMove: true, path })
    // `json(?)` stores the text as an object. A bare parameter would become a quoted string.
    store
      .prepare(
        "UPDATE thread_states SET record = json_set(record, '$.newPlace', json(?)) WHERE thread_id = ?",
      )
      .run(newPlace, thread.threadId)
    store
      .prepare("UPDATE threads SET record = json_set(record, '$.worktreeBranch', 'rolls') WHERE id = ?")
      .run(thread.threadId)
    store.close()
  })
  await expect.poll(async () => (await row()).worktreePath).toContain('rolls')
  const { runtimeItems } = await thread.history()
  expect(runtimeItems.filter(({ type }) => type === 'error')).toEqual([])
})
