import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { threadFolder } from '../files/attachments.ts'
import { hostForFolders, testFolder, testRepository } from '../git/testRepository.ts'
import { startTestHost } from '../testing/startTestHost.ts'

const { host } = hostForFolders()
const refused = { status: 403, code: 'scope_missing' }
const pairViewer = () => host().pair(['session:read'])

async function addProject(path: string): Promise<string> {
  const command = { kind: 'add-existing', path }
  return (await host().client.post<{ project: { id: string } }>('/api/projects/command', command)).project.id
}

describe('a viewer', () => {
  it('can read a project folder, also in worktrees, but not the rest of its repository', async () => {
    const repository = testRepository({ 'app/a': 'open', 'private/a': 'secret' })
    const worktree = join(testFolder().path, 'work')
    repository.git('worktree', 'add', '--quiet', worktree)
    await addProject(join(repository.path, 'app'))
    const viewer = await pairViewer()
    const read = (...folder: string[]) =>
      viewer.call('readProjectFile', { projectLocation: { kind: 'posix', path: join(...folder) }, path: 'a' })
    expect(await read(worktree, 'app')).toMatchObject({ content: 'open' })
    await expect(read(repository.path, 'private')).rejects.toMatchObject(refused)
    await expect(read(worktree, 'private')).rejects.toMatchObject(refused)
  })

  it("can't read Git's settings, which may contain passwords", async () => {
    const folder = testRepository({ a: '1' })
    symlinkSync('.git', join(folder.path, 'link'))
    await addProject(folder.path)
    const viewer = await pairViewer()
    const projectLocation = folder.location
    for (const [name, payload] of [
      ['readProjectFile', { path: '.git/config' }],
      ['readProjectFile', { path: 'link/config' }],
      [
        'readProjectFile',
        { path: 'config', projectLocation: { kind: 'posix', path: join(folder.path, '.git') } },
      ],
      ['getGitDiff', { filePath: '.git/config', staged: false }],
      ['getGitFileContent', { filePath: '.git/config', staged: false }],
      ['getGitDiffBatch', { untrackedPaths: ['.git/config'] }],
    ] as const) {
      await expect(viewer.call(name, { projectLocation, ...payload })).rejects.toMatchObject(refused)
    }
    for (const path of ['.git/config', 'link/config']) {
      const download = { access: 'project', projectLocation, path, disposition: 'attachment' }
      await expect(viewer.post('/api/files/media-ticket', download)).rejects.toMatchObject(refused)
    }
  })

  it('can open attachments of messages, but no other files outside projects', async () => {
    const viewer = await pairViewer()
    const projectLocation = testFolder().location
    const open = (path: string) =>
      viewer.post('/api/files/media-ticket', { access: 'external', projectLocation, path })
    const folder = threadFolder(host().dataDir, 'thread')
    const path = join(folder, 'menu.pdf')
    mkdirSync(folder, { recursive: true })
    writeFileSync(path, '')
    expect(await open(path)).toMatchObject({ contentType: 'application/pdf' })
    const other = join(host().dataDir, 'other.pdf')
    writeFileSync(other, '')
    for (const place of [other, `${folder}/../../../../other.pdf`, join(folder, '../../../../none.pdf')])
      await expect(open(place)).rejects.toMatchObject(refused)
  })

  it("can't send huge lists, because validating them would block the host", async () => {
    const viewer = await pairViewer()
    const payload = { projectLocation: testFolder().location, untrackedPaths: Array(1_000_000).fill('') }
    await expect(viewer.call('getGitDiffBatch', payload)).rejects.toMatchObject({ status: 413 })
  })

  it("can't see a project's scripts and MCP servers, which may contain keys", async () => {
    const projectId = await addProject(testFolder().path)
    const mcpServers = [
      { id: 's', name: 's', transport: { type: 'stdio', command: 'x', env: { KEY: 'hush' } } },
    ]
    const patch = { mcpServers, scripts: { setupScript: 'NPM_TOKEN=x npm ci' } }
    await host().client.post('/api/projects/command', { kind: 'update', projectId, patch })
    const viewer = await pairViewer()
    for (const path of [
      'snapshot',
      'projects',
      'projects?mode=inventory',
      `projects/${projectId}/settings`,
    ]) {
      const seen = JSON.stringify(await host().client.get(`/api/${path}`))
      expect(seen).toContain('{"KEY":"<redacted>"}')
      expect(seen).not.toContain('hush')
      expect(JSON.stringify(await viewer.get(`/api/${path}`).catch(String))).not.toMatch(/KEY|NPM_TOKEN/)
    }
  })

  it.each(['ghListAccounts', 'ghListRepos'])(
    "can't list the user's accounts or repositories with %s",
    async (name) => {
      await expect((await pairViewer()).call(name)).rejects.toMatchObject(refused)
    },
  )

  it.each(['readTerminalScrollback', 'readTerminalSnapshot'])(
    'needs the terminal permission for %s',
    async (name) => {
      await expect((await pairViewer()).call(name, { threadId: 'shell' })).rejects.toMatchObject(refused)
    },
  )
})

it("hides the host's secrets from viewers if its data folder is inside a project", async () => {
  const home = testFolder().path
  const own = await startTestHost({ dataDir: join(home, 'data') })
  await own.client.post('/api/projects/command', { kind: 'add-existing', path: home })
  const viewer = await own.pair(['session:read'])
  const read = (folder: string, path: string) =>
    viewer.call('readProjectFile', { projectLocation: { kind: 'posix', path: folder }, path })
  writeFileSync(join(home, 'a'), 'open')
  writeFileSync(join(home, 'data', 'secrets.json'), '{}')
  expect(await read(home, 'a')).toMatchObject({ content: 'open' })
  await expect(read(home, 'data/secrets.json')).rejects.toMatchObject(refused)
  await expect(read(join(home, 'data'), 'secrets.json')).rejects.toMatchObject(refused)
})

it("lets only clients that may see a project's MCP servers change them", async () => {
  const scope = { kind: 'project', projectId: await addProject(testFolder().path) }
  const server = {
    id: 'tool',
    name: 'tool',
    transport: { type: 'stdio', command: 'x', args: ['--key=hush'] },
  }
  const path = '/api/settings/mcp-servers/command'
  await host().client.post(path, { kind: 'upsert', scope, server })
  const operator = await host().pair(['session:read', 'session:operate'])
  for (const command of [
    { kind: 'upsert', scope, server },
    { kind: 'move', source: scope, destination: { kind: 'global' }, serverId: 'tool' },
  ])
    await expect(operator.post(path, command)).rejects.toMatchObject(refused)
})

it("refuses to generate a commit message in a folder that isn't a project", async () => {
  const operator = await host().pair(['session:read', 'session:operate'])
  const payload = { projectLocation: testRepository().location, agentKind: 'none', selection: { model: 'm' } }
  await expect(operator.call('generateCommitMessage', payload)).rejects.toMatchObject(refused)
})

describe('a repeated command id', () => {
  const once = { commandId: 'known' }

  it('has no effect on reads and on calls to other procedures', async () => {
    const folder = testRepository({ a: 'secret' })
    const projectLocation = folder.location
    const read = {
      procedure: 'readAbsoluteFile',
      payload: { projectLocation, absolutePath: join(folder.path, 'a') },
    }
    await host().client.post('/api/git/call', read, once)
    await expect((await pairViewer()).post('/api/git/call', read, once)).rejects.toMatchObject(refused)
    folder.write({ a: 'changed' })
    expect(await host().client.post('/api/git/call', read, once)).toMatchObject({
      result: { content: 'changed' },
    })
    await host().client.post(
      '/api/git/call',
      { procedure: 'gitStageAll', payload: { projectLocation } },
      once,
    )
    expect(folder.git('status', '--porcelain')).toBe('M  a\n')
  })

  it("doesn't return the stored answer to a client without permission for the command", async () => {
    const path = join(testFolder().path, 'new')
    mkdirSync(path)
    const command = { kind: 'add-existing', path }
    await host().client.post('/api/projects/command', command, once)
    const operator = await host().pair(['session:read', 'session:operate'])
    await expect(operator.post('/api/projects/command', command, once)).rejects.toMatchObject(refused)
  })

  it("doesn't return an earlier token again", async () => {
    const pair = (credential: string | null) =>
      host().client.post('/oauth/token', { grantType: 'pairing-token', credential }, once)
    await pair(new URLSearchParams(new URL(host().pairingLink()).hash.slice(1)).get('token'))
    await expect(pair('guessed')).rejects.toMatchObject({ status: 401 })
  })
})

describe('a request body', () => {
  it('is limited to a small size without a token', async () => {
    const body = { grantType: 'refresh_token', refreshToken: 'x'.repeat(100_000) }
    await expect(host().client.post('/oauth/token', body)).rejects.toMatchObject({ status: 413 })
  })

  it.each([
    ['a viewer', 5, ['session:read'], 'getGitDiffBatch'],
    ['a request that needs little data', 2, undefined, 'getGitStatus'],
  ] as const)('is refused when it is too large for %s', async (_name, megabytes, scopes, procedure) => {
    const client = scopes ? await host().pair(scopes) : host().client
    const payload = { more: '語'.repeat((megabytes * 1024 * 1024) / 3) }
    await expect(client.call(procedure, payload)).rejects.toMatchObject({ status: 413 })
  })

  it('counts towards a limit for all requests of the same client', async () => {
    const viewer = await pairViewer()
    const unfinished = Array.from({ length: 12 }, () => {
      const sent = request(`${host().address}/api/git/call`, {
        method: 'POST',
        headers: { authorization: `Bearer ${viewer.accessToken}` },
      })
      sent.on('error', () => {}).write(' '.repeat(4_000_000))
      return new Promise<number>((resolve) =>
        sent.once('response', ({ statusCode = 0 }) => resolve(statusCode)).once('close', () => resolve(0)),
      ).finally(() => sent.destroy())
    })
    expect(await Promise.race(unfinished)).toBe(429)
    await expect(host().client.get('/api/snapshot')).resolves.toBeDefined()
  })

  it('is refused if it is nested too deeply', async () => {
    const doc = `${'['.repeat(20_000)}${']'.repeat(20_000)}`
    const answer = await fetch(
      `${host().address}/api/projects/${await addProject(testFolder().path)}/notes`,
      {
        method: 'POST',
        headers: { authorization: `Bearer ${host().client.accessToken}` },
        body: `{"baseRevision":null,"replacement":{"todos":[],"doc":${doc}}}`,
      },
    )
    expect(answer.status).toBe(400)
  })
})
