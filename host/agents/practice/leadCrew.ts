import type { McpServerHttp } from '@agentclientprotocol/sdk/unstable'
import type { Turn } from './turn.ts'

type Run = { run_id: string; role?: string; status: string; result?: string }

/**
 * Delegates a task to another agent: in the role that the task names at its beginning, or else in the first
 * role. Without roles, the host chooses an agent.
 */
export async function leadCrew(turn: Turn, rest: string): Promise<void> {
  if (!findCrossagents(turn))
    return turn.say('I have nobody to hand work to. Pick a crew in the model menu of a new thread.')
  const { roles } = await callCrossagents<{ roles: { role: string }[] }>(turn, 'list_agents', {})
  const named = roles.find(({ role }) => rest.toLowerCase().startsWith(`@${role.toLowerCase()}`))
  const prompt = rest.slice(named ? named.role.length + 1 : 0).trim() || 'tour'
  let run = await callCrossagents<Run>(turn, 'spawn_agent', { role: (named ?? roles[0])?.role, prompt })
  while (run.status === 'running') run = await callCrossagents(turn, 'wait_for_agent', { run_id: run.run_id })
  const who = run.role ?? 'My helper'
  await turn.say(
    run.status === 'completed' ? `${who} reports:\n\n${run.result}` : `${who} did not finish. ${run.result}`,
  )
}

/** Calls a tool of `crossagents`, the host's MCP server with which all agents delegate work. */
export function callCrossagents<Result>(
  turn: Turn,
  name: string,
  input: Record<string, unknown>,
): Promise<Result> {
  const call = { title: name, name: `mcp__crossagents__${name}`, kind: 'other' as const, input }
  return turn.call(call, async (toolCallId) => {
    const server = findCrossagents(turn)
    if (!server) throw new Error('I was given no crossagents.')
    // Ask for permission, as Claude does even for tools that are marked as read-only.
    if (name === 'wait_for_agent') await turn.ask(toolCallId, name, call.kind, input)
    const { Client, StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client')
    const client = new Client({ name: 'practice', version: '1.0.0' })
    const headers = Object.fromEntries(server.headers.map((header) => [header.name, header.value]))
    await client.connect(new StreamableHTTPClientTransport(new URL(server.url), { requestInit: { headers } }))
    try {
      const { content, isError } = await client.callTool({ name, arguments: input }, { signal: turn.signal })
      const output = content.map((part) => (part.type === 'text' ? part.text : '')).join('')
      if (isError) throw new Error(output)
      return { result: JSON.parse(output) as Result, output }
    } finally {
      await client.close()
    }
  })
}

function findCrossagents({ session }: Turn): McpServerHttp | undefined {
  const server = session.mcpServers.find(({ name }) => name === 'crossagents')
  return server && 'url' in server ? (server as McpServerHttp) : undefined
}
