import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { vi } from 'vitest'
import type { AgentStatusReport } from '../../../renderer/contracts/records/agents/agentStatusReport.ts'
import { listListeningPorts } from '../../ports/listeningPorts.ts'
import { openStore } from '../../store/openStore.ts'
import { clearFolder } from '../../testing/clearFolder.ts'
import { addProject } from '../../testing/startConversation.ts'
import { startHostProcess } from '../../testing/startHostProcess.ts'
import { createTestClient } from '../../testing/testClient.ts'
import { createUsageLog } from '../usage/usageLog.ts'
import { layAgent, npmSettings, writeFiles } from './layAgent.ts'
import { startModelStandIn } from './modelStandIn.ts'
import type { AgentSetup, RealAgent } from './realAgents.ts'
import { saveRecording } from './saveRecording.ts'

export const PATIENCE = { timeout: 90_000, interval: 200 }

/** Starts a host that only has this agent, with a new home folder and without any account. */
export async function startRealAgent(agent: AgentSetup) {
  const root = await realpath(await mkdtemp(join(tmpdir(), `quorvane-${agent.kind}-`)))
  const [home, project, wire] = [join(root, 'home'), join(root, 'project'), join(root, 'wire.jsonl')]
  const programs = join(root, 'bin')
  const model = await startModelStandIn()
  await mkdir(home)
  const env = await layAgent(agent, { home, programs, address: model.address })
  await writeFiles(project, { 'README.md': '# A small project\n' })
  execFileSync('git', ['init', '--quiet', project])
  const host = await startHostProcess(join(root, 'data'), {
    ...env,
    HOME: home,
    PATH: [programs, dirname(process.execPath), '/usr/bin', '/bin'].join(delimiter),
    ...npmSettings(),
  })
  const client = await createTestClient(host.address, host.credential)
  const status = () =>
    vi.waitUntil(async () => {
      const { detecting, windows } = await client.get<AgentStatusReport>('/api/agent-statuses')
      return !detecting && windows.find(({ kind }) => kind === agent.kind)
    }, PATIENCE)

  const { requiredRegistryAgentId: agentId = agent.adapter } = await status()
  if (agentId) await client.call('installAcpRegistryAgent', { agentId })
  await tap((await status()).executablePath!, wire)
  return {
    client,
    model,
    project,
    status,
    projectId: await addProject(client, project),
    addSettings: (settings: RealAgent['trusting']) => writeFiles(home, settings),
    /** Kills the agent's own program, but not the adapter through which the host talks to it. */
    crash() {
      for (const { pid, name } of processesBelow(host.pid!)) {
        try {
          if (name === agent.kind) process.kill(pid, 'SIGKILL')
        } catch {
          // Ignore the error: the process has already ended with its parent.
        }
      }
    },
    /** Returns the local addresses on which the agent listens. */
    async addresses() {
      const pids = new Set(processesBelow(host.pid!).map(({ pid }) => pid))
      const ports = (await listListeningPorts()).filter(({ pid }) => pid && pids.has(pid))
      return ports.map(({ port }) => `http://127.0.0.1:${port}`)
    },
    forgetWire: () => writeFile(wire, ''),
    /** Saves what the agent has sent since the last call of `forgetWire`, if `RECORD` is set. */
    async record(name: string) {
      if (process.env.RECORD) await saveRecording(agent.kind + name, await readFile(wire, 'utf8'), root)
    },
    /**
     * Reads what the thread's turns have used. Ends the host first, because
     * only one process can open the store.
     */
    async turnsOf(threadId: string) {
      await host.kill()
      const store = openStore(join(root, 'data', 'quorvane.sqlite'))
      const turns = createUsageLog(store).turnsOf(threadId)
      store.close()
      return turns
    },
    async stop() {
      await host.kill()
      model.close()
      clearFolder(root)
    },
  }
}

function processesBelow(root: number): { pid: number; name: string }[] {
  const rows = execFileSync('ps', ['-eo', 'pid=,ppid=,comm='], { encoding: 'utf8' }).trim().split('\n')
  const all = rows.map((row) => row.trim().split(/\s+/) as [string, string, string])
  const below = (parent: string): typeof all =>
    all.filter(([, ppid]) => ppid === parent).flatMap((row) => [row, ...below(row[0])])
  return below(`${root}`).map(([pid, , name]) => ({ pid: Number(pid), name }))
}

/** Replaces the link to a program with a script that also records the program's output. */
async function tap(link: string, file: string): Promise<void> {
  const program = await realpath(link)
  await rm(link)
  await writeFile(link, `#!/bin/sh\n'${program}' "$@" | tee -a '${file}'\n`, { mode: 0o755 })
}
