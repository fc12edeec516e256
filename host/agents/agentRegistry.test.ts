import { existsSync } from 'node:fs'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { installStandInAgent } from '../../e2e/world/standInAgent.ts'
import type { AgentStatusReport } from '../../renderer/contracts/records/agents/agentStatusReport.ts'
import { driveThread, script } from '../testing/driveThread.ts'
import { RUN_PRACTICE_AGENT } from '../testing/startPackageRegistry.ts'
import { startTestHost } from '../testing/startTestHost.ts'

it('probes an agent again after a restart if it failed the first time', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quorvane-path-'))
  const script = `#!/bin/sh\ntest -e '${folder}/network' || { echo 'No network' >&2; exit 1; }\n${RUN_PRACTICE_AGENT}\n`
  await writeFile(join(folder, 'qwen'), script, { mode: 0o755 })
  const host = await startTestHost({ agentPath: folder })
  async function qwen() {
    const { detecting, windows } = await host.client.get<AgentStatusReport>('/api/agent-statuses')
    const { installed, capabilities, startFailure = '' } = windows.find(({ kind }) => kind === 'qwen')!
    return !detecting && installed && (capabilities.models.length > 0 || startFailure)
  }
  try {
    await expect.poll(() => host.log.join('\n')).toContain('Qwen could not be asked')
    await expect.poll(qwen).toContain('No network')
    await writeFile(join(folder, 'network'), '')
    await host.restart()
    await expect.poll(qwen).toBe(true)
  } finally {
    await host.stop()
    await rm(folder, { recursive: true })
  }
})

it('stops probing an agent that failed twice, until the user refreshes the agents', async () => {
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

it('removes a model from the list when a new session no longer offers it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quorvane-path-'))
  const inner = await mkdtemp(join(tmpdir(), 'quorvane-program-'))
  await writeFile(join(folder, 'qwen'), `#!/bin/sh\nexec '${inner}/qwen' "$@"\n`, { mode: 0o755 })
  installStandInAgent({ bin: inner }, 'qwen', { models: { small: 'Small', large: 'Large' } })
  const host = await startTestHost({ agentPath: folder })
  async function models() {
    const { windows } = await host.client.get<AgentStatusReport>('/api/agent-statuses')
    return windows.find(({ kind }) => kind === 'qwen')!.capabilities.models.map(({ id }) => id)
  }
  try {
    await expect.poll(models).toEqual(['small', 'large'])
    installStandInAgent({ bin: inner }, 'qwen', { models: { large: 'Large' } })
    await driveThread(host.client, 'Hello', { agentKind: 'qwen', config: { model: 'large' } })
    await expect.poll(models).toEqual(['large'])
  } finally {
    await host.stop()
    for (const each of [folder, inner]) await rm(each, { recursive: true })
  }
})

it('no longer shows an agent as signed out after a successful turn or a restart', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quorvane-path-'))
  await writeFile(join(folder, 'qwen'), `#!/bin/sh\n${RUN_PRACTICE_AGENT}\n`, { mode: 0o755 })
  const host = await startTestHost({ agentPath: folder })
  const signIn = async () => {
    const { windows } = await host.client.get<AgentStatusReport>('/api/agent-statuses')
    return windows.find(({ kind }) => kind === 'qwen')?.authState
  }
  const refusal = script({ signIn: true })
  const use = (prompt: string) => driveThread(host.client, prompt, { agentKind: 'qwen' })
  try {
    await expect.poll(signIn).toBe('authenticated')
    const thread = await use(refusal)
    await thread.until('error')
    expect(await signIn()).toBe('missing')
    const next = await use(script({ say: 'Hello' }))
    await next.until('finished')
    expect(await signIn()).toBe('authenticated')

    await (await use(refusal)).until('error')
    await host.restart()
    await expect.poll(signIn).not.toBe('missing')
  } finally {
    await host.stop()
    await rm(folder, { recursive: true })
  }
})

it('when a client asks to refresh one agent, probes it before the remaining ones', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quorvane-path-'))
  const started = (name: string) => existsSync(join(folder, `${name}-started`))
  const letAnswer = (name: string) => writeFile(join(folder, `${name}-may`), '')
  for (const name of ['codex-acp', 'gemini', 'qwen']) {
    const mark = join(folder, name)
    const script = `#!/bin/sh\ntouch '${mark}-started'\nuntil test -e '${mark}-may'; do sleep 0.05; done\n${RUN_PRACTICE_AGENT}\n`
    await writeFile(mark, script, { mode: 0o755 })
  }
  await letAnswer('qwen')
  const host = await startTestHost({ agentPath: folder })
  try {
    await expect.poll(() => started('codex-acp')).toBe(true)
    const answer = host.client.call('refreshAgentStatuses', { scope: { agentKinds: ['qwen'] } })
    await host.client.get('/api/agent-statuses')
    await letAnswer('codex-acp')
    await answer
    expect(started('qwen')).toBe(true)
  } finally {
    await letAnswer('gemini')
    await host.stop()
    await rm(folder, { recursive: true })
  }
})
