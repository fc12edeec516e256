import * as z from 'zod'
import { RoutingOverrideSchema, TaskTagSchema } from '../../renderer/contracts/records/agents/modelPicks.ts'
import { type AgentTool, textBlock } from '../agentTools/agentTool.ts'
import type { HostContext } from '../hostContext.ts'
import type { Delegation } from './delegation.ts'
import { isReadingTool } from './readingTools.ts'
import { removeRoutingOverride, setRoutingOverride } from './routingOverrides.ts'
import { withTimeLimit } from '../withTimeLimit.ts'

/** Agents give up on a tool call after a minute, so a call that waits for a task must return earlier. */
const MAX_WAIT_SECONDS = 50

export function crossagentTools(
  host: HostContext,
  delegation: Delegation | undefined,
  gone: AbortSignal,
): AgentTool[] {
  const tools: AgentTool[] = []
  function tool<Shape extends z.ZodRawShape>(
    name: string,
    description: string,
    shape: Shape,
    run: (lead: Delegation, input: z.infer<z.ZodObject<Shape>>) => unknown,
  ): void {
    async function call(input: z.infer<z.ZodObject<Shape>>) {
      if (!delegation) throw new Error('This conversation has not begun yet.')
      return [textBlock(JSON.stringify(await run(delegation, input)))]
    }
    tools.push({ name, description, shape, isReading: isReadingTool(name), call })
  }
  const run_id = z.string().describe('As spawn_agent answered it.')
  const tags = z.array(TaskTagSchema).min(1).max(5).describe('Kinds of work, such as "review" or "frontend".')
  const word = z.string().min(1).max(256)
  /** May be empty, because many models send empty values instead of leaving out a field. */
  const wordIfAny = z.string().max(256).optional()

  tool(
    'list_agents',
    "Lists the roles of your crew and the agents that can take a task, with the user's guide on who should do what.",
    {},
    (lead) => ({ ...lead.offers(), guide: host.settings.read().crossagentRoutingGuide || undefined }),
  )
  tool('get_agent', 'Tells the models and efforts of one agent.', { agent: word }, (lead, { agent }) =>
    lead.describeAgent(agent),
  )
  tool(
    'spawn_agent',
    'Hands a task to another agent, which works in the same folder. Answers a run_id at once; get the result with wait_for_agent.',
    {
      prompt: z.string().min(1).describe('The whole task. The agent knows nothing of this conversation.'),
      description: z.string().optional().describe('The task in a few words, for the user.'),
      role: wordIfAny.describe('A role of your crew. It decides agent, model and effort.'),
      agent: wordIfAny.describe('Without a role: an agent of list_agents.'),
      model: wordIfAny,
      effort: wordIfAny,
      tags: tags.optional(),
    },
    (lead, { prompt, ...wish }) => {
      const given = Object.entries(wish).filter(([, value]) => value)
      return lead.spawn({ prompt, ...Object.fromEntries(given) })
    },
  )
  tool(
    'wait_for_agent',
    `Waits until a run has ended and answers its result. After ${MAX_WAIT_SECONDS} seconds it answers "running": call it again.`,
    { run_id },
    (lead, input) => lead.wait(input.run_id, withTimeLimit(gone, MAX_WAIT_SECONDS * 1000)),
  )
  tool('get_status', 'Tells how a run stands, without waiting.', { run_id }, (lead, input) =>
    lead.status(input.run_id),
  )
  tool('list_runs', 'Lists your runs.', {}, (lead) => lead.list())
  tool(
    'steer_agent',
    'Sends a further message to a run that is still working.',
    { run_id, message: z.string().min(1) },
    (lead, input) => lead.steer(input.run_id, input.message),
  )
  tool('cancel', 'Stops a run.', { run_id }, (lead, input) => lead.cancel(input.run_id))
  tool(
    'list_routing_preferences',
    'Lists which agent the user wants for which kind of work.',
    {},
    () => host.settings.read().crossagentRoutingOverrides,
  )
  tool(
    'set_routing_preference',
    'Sends future tasks with these tags to one agent. Only when the user asks for that.',
    RoutingOverrideSchema.omit({ updatedAt: true }).shape,
    (lead, override) => {
      lead.describeAgent(override.agentKind)
      return setRoutingOverride(host, { ...override, updatedAt: Date.now() })
    },
  )
  tool(
    'remove_routing_preference',
    'Removes the preference with exactly these tags.',
    { tags },
    (_lead, input) => removeRoutingOverride(host, input.tags),
  )
  return tools
}
