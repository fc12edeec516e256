import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { AgentStatusReport } from '../../renderer/contracts/records/agents/agentStatusReport.ts'
import { RUN_PRACTICE_AGENT } from '../testing/startPackageRegistry.ts'
import { startTestHost } from '../testing/startTestHost.ts'

it('asks an agent again that could not answer at the first start', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quorvane-path-'))
  const script = `#!/bin/sh\ntest -e '${folder}/network' || exit 1\n${RUN_PRACTICE_AGENT}\n`
  await writeFile(join(folder, 'qwen'), script, { mode: 0o755 })
  const host = await startTestHost({ agentPath: folder })
  async function qwen() {
    const { detecting, windows } = await host.client.get<AgentStatusReport>('/api/agent-statuses')
    const { installed, capabilities } = windows.find(({ kind }) => kind === 'qwen')!
    return !detecting && installed && capabilities.models.length > 0
  }
  try {
    await expect.poll(() => host.log.join('\n')).toContain('Qwen could not be asked')
    expect(await qwen()).toBe(false)
    await writeFile(join(folder, 'network'), '')
    await host.restart()
    await expect.poll(qwen).toBe(true)
  } finally {
    await host.stop()
    await rm(folder, { recursive: true })
  }
})

it('leaves one alone that never answers, until the user has all agents asked', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quorvane-path-'))
  const starts = join(folder, 'starts')
  await writeFile(join(folder, 'qwen'), `#!/bin/sh\necho start >> '${starts}'\nexit 1\n`, { mode: 0o755 })
  const host = await startTestHost({ agentPath: folder })
  async function startsAfterLook() {
    const isLooking = async () =>
      (await host.client.get<AgentStatusReport>('/api/agent-statuses')).detecting === true
    await expect.poll(isLooking).toBe(false)
    return (await readFile(starts, 'utf8')).split('\n').length - 1
  }
  try {
    expect(await startsAfterLook()).toBe(1)
    await host.restart()
    expect(await startsAfterLook()).toBe(2)
    await host.restart()
    expect(await startsAfterLook()).toBe(2)
    await host.client.call('refreshAgentStatuses', {})
    expect(await startsAfterLook()).toBe(3)
  } finally {
    await host.stop()
    await rm(folder, { recursive: true })
  }
})
