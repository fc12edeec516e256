import { randomBytes, randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { type AddressInfo, connect, createServer } from 'node:net'
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished } from 'vitest'
import { PRACTICE_AGENT_KIND } from '../../../host/agents/practiceAgent.ts'
import { testRepository } from '../../../host/git/testRepository.ts'
import { config, driveThread, script } from '../../../host/testing/driveThread.ts'
import { startTestHost, type TestHost } from '../../../host/testing/startTestHost.ts'
import {
  normalizeScheduleAutomation,
  type ScheduleTask,
} from '../../contracts/records/automation/schedule.ts'
import { HOME_PROJECT_ID } from '../../contracts/records/projects/project.ts'
import type { HostFetch } from './core.ts'
import { RemoteHostClient } from './remoteHostClient.ts'

/**
 * What happens to the next requests: `lost` drops the answer after the host has done the work, `away` fails
 * before sending.
 */
let troubles: ('lost' | 'away')[] = []

const unreliableFetch: HostFetch = async (url, { method, headers, body, signal }) => {
  const trouble = troubles.shift()
  if (trouble === 'away') throw new TypeError('no connection')
  const answer = await fetch(url, { method, headers, body: body as string, signal: signal ?? null })
  await answer.clone().text()
  if (trouble === 'lost') throw new TypeError('connection lost')
  return answer
}

const repository = testRepository({ 'a.txt': 'a' })
const projectLocation = repository.location
const { git } = repository
const inProject = { projectLocation }
const task: ScheduleTask = {
  name: 'Daily',
  prompt: 'Look.',
  agentKind: PRACTICE_AGENT_KIND,
  config: { model: 'quick' },
  projectId: null,
  enabled: false,
  recurrence: { kind: 'interval', every: 1, unit: 'days' },
  automation: normalizeScheduleAutomation(undefined),
}

let host: TestHost
let client: RemoteHostClient
beforeAll(async () => {
  host = await startTestHost()
  client = new RemoteHostClient(host.address, host.client.accessToken, unreliableFetch)
})
afterAll(() => host.stop())
beforeEach(() => {
  troubles = []
  client.isConnected = () => true
})

it.each<[string, () => Promise<unknown>, () => unknown, unknown]>([
  [
    'a commit',
    () => {
      repository.write({ 'b.txt': 'b' })
      return client.callRemoteProcedure('gitCommit', { ...inProject, message: 'Once', addAll: true })
    },
    () => git('log', '--format=%s').trim(),
    'Once\nfirst',
  ],
  [
    'a new branch',
    () => client.callRemoteProcedure('gitSwitchBranch', { ...inProject, branch: 'new', createNew: true }),
    () => git('branch', '--show-current').trim(),
    'new',
  ],
  [
    'a new file',
    () => client.callRemoteProcedure('createProjectEntry', { ...inProject, path: 'new.txt', type: 'file' }),
    () => repository.read('new.txt'),
    '',
  ],
  ['a schedule', () => client.createSchedule(task), async () => (await client.schedules()).length, 1],
])('reports %s as done when only the answer was lost', async (_what, change, look, outcome) => {
  // The answer to the change gets lost, and then the first request for its outcome fails as well.
  troubles = ['lost', 'away']
  await change()
  expect(await look()).toEqual(outcome)
})

it('reports why the host refused a change even if that answer was lost', async () => {
  troubles = ['lost']
  const branch = client.callRemoteProcedure('gitSwitchBranch', {
    ...inProject,
    branch: 'none',
    createNew: false,
  })
  await expect(branch).rejects.toMatchObject({ message: expect.stringContaining('none') })
})

it.each<[string, () => Promise<unknown>]>([
  ['loading a list', () => client.schedules()],
  [
    'loading Git branches',
    () => client.callRemoteProcedure('gitListBranches', { ...inProject, includeRemote: false }),
  ],
])('retries %s once after a connection error, unless the host is offline', async (_what, read) => {
  troubles = ['lost']
  await expect(read()).resolves.toBeDefined()
  troubles = ['away', 'away']
  await expect(read()).rejects.toMatchObject({ status: 0 })
  troubles = ['away']
  client.isConnected = () => false
  await expect(read()).rejects.toMatchObject({ status: 0 })
})

it('uploads a file again when the connection broke meanwhile', async () => {
  troubles = ['lost', 'away']
  const data = new TextEncoder().encode('picture')
  const path = await client.uploadAttachment({ threadId: `draft-${randomUUID()}`, fileName: 'a.png', data })
  expect(readFileSync(path, 'utf8')).toBe('picture')
})

/** A client whose connection breaks each time after 300 KB. */
async function travel(): Promise<RemoteHostClient> {
  const { port } = new URL(host.address)
  const line = createServer((near) => {
    const far = connect(Number(port), '127.0.0.1').on('error', () => near.destroy())
    let carried = 0
    near.on('error', () => far.destroy()).on('close', () => far.destroy())
    near.on('data', (piece: Buffer) => {
      carried += piece.length
      if (carried > 300_000) near.destroy()
    })
    near.pipe(far).pipe(near)
  })
  await new Promise<void>((resolve) => line.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void line.close())
  const { port: patchy } = line.address() as AddressInfo
  const traveller = new RemoteHostClient(`http://127.0.0.1:${patchy}`, host.client.accessToken)
  traveller.isConnected = () => true
  return traveller
}

it('uploads a file over an unstable connection, and reports the progress', async () => {
  const traveller = await travel()
  const data = randomBytes(1_000_000)
  const shares: number[] = []
  const path = await traveller.uploadAttachment({
    threadId: 'draft-photo',
    fileName: 'photo.jpg',
    data,
    onProgress: (share) => shares.push(share),
  })
  expect(readFileSync(path).equals(data)).toBe(true)
  expect(shares.length).toBeGreaterThan(3)
  expect(shares).toEqual([...new Set(shares)].sort((a, b) => a - b))
})

it('sends long prompts over an unstable connection, also as the first message of a thread', async () => {
  const traveller = await travel()
  const thread = await driveThread(host.client, script({ say: 'Hello' }))
  await thread.until('finished')
  const { threadId } = thread
  const message = (end: string) => ({
    threadId,
    config,
    prompt: `${'A long log. '.repeat(80_000)}${end}`,
    userMessageItemId: end,
  })
  await traveller.sendThreadInput(message('One'))
  const command = { kind: 'start', projectId: HOME_PROJECT_ID, agentKind: PRACTICE_AGENT_KIND } as const
  await traveller.sendThreadCommand({ ...command, ...message('Two') })
  const ends = async () =>
    (await thread.lines()).filter((line) => line.length > 900_000).map((line) => line.slice(-3))
  await expect.poll(ends).toEqual(['One', 'Two'])
})

it('delivers each message to the agent exactly once despite connection errors', async () => {
  const thread = await driveThread(host.client, script({ say: 'Hello' }))
  const { threadId, lines } = thread
  const message = (say: string) => ({ threadId, prompt: script({ say }), config, userMessageItemId: say })
  await thread.until('finished')
  client.isConnected = () => false // Like a phone that was just unlocked.
  client.isAwaited = () => true
  troubles = ['away', 'away']
  const files = { threadId, checkpointItemId: 'One', projectLocation }
  await expect(client.callRemoteProcedure('createFileCheckpoint', files)).resolves.toBeDefined()
  troubles = ['away', 'away']
  await client.sendThreadInput(message('One'))
  await expect.poll(lines).toContain('agent: One')
  troubles = ['lost', 'away']
  await client.sendThreadInput(message('Two'))
  await expect.poll(lines).toContain('agent: Two')

  // If the thread is idle, its agent is started with the message. That must also survive a lost answer.
  troubles = ['lost', 'away']
  await client.startThread({ ...message('Three'), agentKind: PRACTICE_AGENT_KIND, projectLocation })
  await expect.poll(lines).toContain('agent: Three')
  await thread.until('finished')
  troubles = ['away', 'away']
  await client.callRemoteProcedure('queueThreadFollowUp', message('Four'))
  await expect.poll(lines).toContain('agent: Four')
  const answers = (await lines()).filter((line) => line.startsWith('agent: '))
  expect(answers).toEqual(['agent: Hello', 'agent: One', 'agent: Two', 'agent: Three', 'agent: Four'])
})

it.each([1, 3])(
  'creates a file checkpoint before it delivers the message, even if connecting fails first (failures: %i)',
  async (losses) => {
    const thread = await driveThread(host.client, script({ say: 'Hello' }))
    await thread.until('finished')
    const { threadId } = thread
    client.isConnected = () => false
    client.isAwaited = () => true
    troubles = Array.from({ length: losses }, () => 'away')
    const arrived: string[] = []
    const files = { threadId, checkpointItemId: 'One', projectLocation }
    const message = { threadId, prompt: script({ say: 'One' }), config, userMessageItemId: 'One' }
    await Promise.all([
      client.callRemoteProcedure('createFileCheckpoint', files).then(() => arrived.push('files')),
      client.sendThreadInput(message).then(() => arrived.push('message')),
    ])
    expect(arrived).toEqual(['files', 'message'])
  },
)

it("doesn't wait for a host that was already offline", async () => {
  client.isConnected = () => false
  troubles = ['away', 'away']
  await expect(client.createSchedule(task)).rejects.toMatchObject({ status: 0 })
  expect(troubles).toEqual([])
})
