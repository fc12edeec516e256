import { setTimeout as wait } from 'node:timers/promises'
import type { Place } from '../e2e/world/place.ts'
import { type NewThread, scripted, type World } from '../e2e/world/world.ts'
import { layAgent, npmSettings, writeFiles } from '../host/agents/real/layAgent.ts'
import { startModelStandIn } from '../host/agents/real/modelStandIn.ts'
import { REAL_AGENTS } from '../host/agents/real/realAgents.ts'
import type { AgentStatusReport } from '../renderer/contracts/records/agents/agentStatusReport.ts'

/** The agents that work in the threads of a long run. */
export type Crew = {
  env: NodeJS.ProcessEnv
  prepare?: (place: Place) => Promise<void>
  settleIn?: (world: World) => Promise<void>
  leave?: () => unknown
  choose(number: number): Partial<NewThread>
  /** Returns a prompt that makes the thread's agent run a command, answer at length, and end with `word`. */
  task(number: number, word: string): string
}

export const practiceCrew: Crew = {
  env: {},
  choose: () => ({ trusted: true }),
  task: (_, word) => scripted(word, { run: 'git status --short' }, { flood: 200 }, { say: word }),
}

/** Installs real agents that may run commands without asking, and that all use one fake model. */
export async function hireRealAgents(kinds: readonly string[]): Promise<Crew> {
  const model = await startModelStandIn()
  const agents = REAL_AGENTS.filter(({ kind }) => kinds.includes(kind))
  const agentOf = (number: number) => agents[number % agents.length]!
  // Remove `IS_SANDBOX`, which containers set. With it, Claude's adapter requests permissions that Claude
  // refuses to root.
  const env: NodeJS.ProcessEnv = { ...npmSettings(), IS_SANDBOX: undefined }
  for (const agent of agents) Object.assign(env, agent.setUp(model.address).env)
  const models = new Map<string, string>()
  const answer = Array.from({ length: 200 }, (_, line) => `- \`Map<string, ${line}>\` in **shop**`).join('\n')
  return {
    env,
    async prepare({ home, bin }) {
      for (const agent of agents) {
        await layAgent(agent, { home, programs: bin, address: model.address })
        await writeFiles(home, agent.trusting)
      }
    },
    async settleIn({ client }) {
      const statusOf = async (kind: string) => {
        for (;;) {
          const { detecting, windows } = await client.get<AgentStatusReport>('/api/agent-statuses')
          const status = !detecting && windows.find((one) => one.kind === kind)
          if (status) return status
          await wait(200)
        }
      }
      for (const { kind } of agents) {
        const { requiredRegistryAgentId: agentId } = await statusOf(kind)
        if (agentId) await client.call('installAcpRegistryAgent', { agentId })
        models.set(kind, (await statusOf(kind)).capabilities.models[0]!.id)
      }
    },
    leave: () => model.close(),
    choose(number) {
      const { kind } = agentOf(number)
      const approvalPolicy = kind === 'codex' ? 'bypass' : 'default'
      return { agentKind: kind, config: { model: models.get(kind)!, approvalPolicy } }
    },
    task(number, word) {
      // The fake model finds its answer by a cue in the prompt. The cue may only contain letters, so replace
      // the digits.
      const name = word.replaceAll('-', '').replace(/\d/g, (digit) => 'ghijklmnop'[Number(digit)]!)
      const moves = [agentOf(number).run('git status --short'), { text: `${answer}\n\n${word}` }]
      return `${word} ${model.cue(name, ...moves)}`
    },
  }
}
