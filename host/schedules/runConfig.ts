import { scheduledPolicy } from '../../renderer/contracts/records/agents/capabilities.ts'
import type { ScheduleTask } from '../../renderer/contracts/records/automation/schedule.ts'
import {
  type ThreadConfig,
  ThreadConfigSchema,
} from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { AgentRegistry } from '../agents/agentRegistry.ts'

/**
 * Returns the config of a run, always with explicit permissions. Without them, the agent would keep those
 * that it last had in the thread, or its own default. Either may allow everything.
 */
export function runConfig(
  task: Pick<ScheduleTask, 'agentKind' | 'config'>,
  agents: AgentRegistry,
): ThreadConfig {
  const config = ThreadConfigSchema.parse(task.config)
  const statuses = agents.report().windows
  const agent =
    statuses.find(({ kind }) => kind === task.agentKind) ??
    statuses.find(({ kind }) => task.agentKind.startsWith(`${kind}:`))
  if (!agent) return config
  return { ...config, approvalPolicy: scheduledPolicy(agent.capabilities, config.approvalPolicy) }
}
