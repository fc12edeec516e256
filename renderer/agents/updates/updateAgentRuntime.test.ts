import { beforeEach, expect, it, vi } from 'vitest'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { callHostByKey } from '../../remote/clients/callHostByKey.ts'
import { beginSdkPackageOperation, cursorRuntimes } from '../../composer/providers/cursor/cursorPackages.ts'
import { runAgentUpdateCommand } from '../runs/runAgentInstallCommand.ts'
import { refreshAgentStatusOn } from '../statuses/detectAgents.ts'
import { listAcpRegistryCached } from './listAcpRegistryCached.ts'
import { updateAgentRuntime } from './updateAgentRuntime.ts'

vi.mock('../../remote/clients/callHostByKey.ts')
vi.mock('../runs/runAgentInstallCommand.ts')
vi.mock('../statuses/detectAgents.ts')

const project = { location: { kind: 'posix', path: '/code' } } as Project
const withSdk = (version: string, installationSource = 'global-pnpm') =>
  ({
    kind: 'cursor',
    runtimeVariants: { sdk: { installed: true, version, installationSource } },
  }) as unknown as AgentStatus

function update(version: string, status = withSdk('1.1.0')) {
  const runtime = cursorRuntimes(status)[1]!
  return updateAgentRuntime({ status, runtime, version, hostId: undefined, project }, cursorRuntimes)
}

beforeEach(() => {
  vi.resetAllMocks()
  vi.mocked(runAgentUpdateCommand).mockResolvedValue(true)
  vi.mocked(refreshAgentStatusOn).mockResolvedValue(withSdk('1.2.0'))
})

it('runs only one command if the same package is updated twice at once', async () => {
  await Promise.all([update('1.2.0'), update('1.2.0')])
  expect(vi.mocked(runAgentUpdateCommand).mock.calls).toEqual([
    [project, 'Cursor SDK', expect.stringContaining("pnpm add -g '@cursor/sdk@1.2.0'")],
  ])
})

it('reports a failed update if the old version is still installed or the command fails', async () => {
  await expect(update('1.3.0')).rejects.toThrow('the old version is still installed')
  vi.mocked(runAgentUpdateCommand).mockResolvedValue(false)
  await expect(update('1.2.0')).rejects.toThrow("The package couldn't be updated.")
})

it("refuses unsupported versions, a project's own package, and a package that is being changed", async () => {
  await expect(update('2.0.0')).rejects.toThrow()
  await expect(update('1.0.37')).rejects.toThrow()
  await expect(update("1.2.0'; reboot")).rejects.toThrow()
  await expect(update('1.2.0', withSdk('1.1.0', 'project'))).rejects.toThrow()
  const release = beginSdkPackageOperation({ kind: 'native' })!
  await expect(update('1.2.0')).rejects.toThrow()
  release()
  expect(runAgentUpdateCommand).not.toHaveBeenCalled()
})

it('caches the agent registry of each host, but not failures', async () => {
  vi.mocked(callHostByKey)
    .mockRejectedValueOnce(new Error('Offline'))
    .mockResolvedValue({ version: '1', agents: [] })
  await expect(listAcpRegistryCached('a')).rejects.toThrow()
  for (const hostId of ['a', 'a', 'b']) await listAcpRegistryCached(hostId)
  expect(vi.mocked(callHostByKey).mock.calls.map(([hostId]) => hostId)).toEqual(['a', 'a', 'b'])
})
