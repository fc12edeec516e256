import { readFileSync } from 'node:fs'
import {
  RequestError,
  type PromptResponse,
  type SessionUpdate,
  type StopReason,
  type Usage,
} from '@agentclientprotocol/sdk/unstable'
import { callCrossagents } from './leadCrew.ts'
import { tellMcpTools, callMcpTool } from './mcpTools.ts'
import type { Turn } from './turn.ts'

/**
 * A step that a test gives to the agent. Steps are the last line of a prompt, such as `script [{"say":
 * "Hello"}]`, and simulate agents that flood, fail, fall silent or die.
 */
export type ScriptStep =
  | { say: string }
  | { think: string }
  | { run: string }
  | { ask: string }
  /** The agent sends these updates unchanged, for instance some that another agent once sent. */
  | { updates: SessionUpdate[] }
  /** The agent sends this many chunks of text as fast as possible. */
  | { flood: number; text?: string }
  /**
   * The agent says this many words. Each word contains the time at which the agent said it, such as
   * `t1700000000000.0`, so that a test can measure delays.
   */
  | { clock: number; everyMs: number }
  /** The agent repeats everything in the prompt. */
  | { echo: true }
  /** The agent says the values of these environment variables, as JSON. */
  | { variables: string[] }
  | { wait: number }
  /** The agent accepts messages during the turn for this many milliseconds, and then repeats them. */
  | { listen: number }
  /**
   * After the end of the turn, the agent says this text, if it isn't empty, and takes the steps. Then it
   * exits with the code `crash`, if that is set. Otherwise, it reports the end of its work, unless `goesOn`
   * is set.
   */
  | { afterwards: string; steps?: ScriptStep[]; crash?: number; goesOn?: true }
  /** The agent starts a sub-agent, which takes these steps. */
  | { delegate: string; steps: ScriptStep[] }
  /**
   * The agent calls a tool of `crossagents`, the host's MCP server for delegating work, and says the result.
   */
  | { crossagents: string; input?: Record<string, unknown> }
  /** The agent says which tools one of the user's MCP servers has, or calls one of them. */
  | { mcp: string; tool?: string; input?: Record<string, unknown> }
  /** The agent reports what the session has cost so far, in dollars. */
  | { cost: number }
  | { stop: StopReason; usage?: Usage }
  | { fail: string }
  | { signIn: true }
  | { crash: number }
  /** However the agent is asked to end, it first takes this many milliseconds to save its session. */
  | { saves: number }
  /**
   * The agent fails with this error, like an adapter whose agent has exited and has lost the conversation.
   */
  | { lose: string }
  /** The agent never answers again, not even a request to stop. */
  | { silence: true }

const SCRIPT = /(?:^|\n)script\s+(\[.*\])\s*$/s

export function readScript(prompt: string): ScriptStep[] | undefined {
  const steps = SCRIPT.exec(prompt.trim())?.[1]
  return steps === undefined ? preparedScripts()[prompt.trim()] : (JSON.parse(steps) as ScriptStep[])
}

/**
 * Returns prepared steps, keyed by prompt. For conversations in which the prompts must look like those of a
 * user, and so can't contain the steps.
 */
function preparedScripts(): Record<string, ScriptStep[] | undefined> {
  const file = process.env.PRACTICE_SCRIPTS
  return file ? (JSON.parse(readFileSync(file, 'utf8')) as Record<string, ScriptStep[]>) : {}
}

export async function play(
  turn: Turn,
  steps: readonly ScriptStep[],
  prompt: string,
): Promise<PromptResponse> {
  for (const step of steps) {
    if ('stop' in step) return { stopReason: step.stop, usage: step.usage }
    if ('echo' in step) {
      await turn.say(prompt)
      continue
    }
    await playStep(turn, step)
  }
  return { stopReason: 'end_turn' }
}

async function playStep(
  turn: Turn,
  step: Exclude<ScriptStep, { stop: StopReason } | { echo: true }>,
): Promise<void> {
  if ('say' in step) return turn.say(step.say)
  if ('think' in step) return turn.think(step.think)
  if ('variables' in step)
    return turn.say(
      JSON.stringify(Object.fromEntries(step.variables.map((name) => [name, process.env[name]]))),
    )
  if ('run' in step) return turn.run(step.run)
  if ('wait' in step) return turn.pause(step.wait)
  if ('saves' in step) {
    const pause = new Int32Array(new SharedArrayBuffer(4))
    process.on('SIGTERM', () => undefined)
    process.once('exit', () => Atomics.wait(pause, 0, 0, step.saves))
    return
  }
  if ('listen' in step) {
    const heard: string[] = (turn.session.heard = [])
    await turn.show({ title: 'Listen', kind: 'other' }, {}, step.listen)
    await turn.reportUsage()
    return turn.say(heard.join())
  }
  if ('updates' in step) {
    for (const update of step.updates) await turn.update(update)
    return
  }
  if ('delegate' in step)
    return turn.delegate(step.delegate, step.delegate, (helper) => play(helper, step.steps, ''))
  if ('crossagents' in step) {
    const answer = callCrossagents(turn, step.crossagents, step.input ?? {})
    return turn.say(await answer.then((result) => JSON.stringify(result), String))
  }
  if ('mcp' in step)
    return step.tool === undefined
      ? tellMcpTools(turn, step.mcp)
      : callMcpTool(turn, step.mcp, step.tool, step.input ?? {})
  if ('clock' in step) return tellTimes(turn, step.clock, step.everyMs)
  if ('cost' in step) return tellCost(turn, step.cost)
  if ('afterwards' in step) {
    // Wait a moment, so that the host treats what the agent does next, such as exiting, as separate from the
    // turn.
    setTimeout(() => void speakUnasked(turn, step).catch(() => undefined), 800)
    return
  }
  if ('ask' in step) {
    await turn.call({ title: step.ask, kind: 'other' }, async (toolCallId) => {
      const isAllowed = await turn.ask(toolCallId, step.ask, 'other', {})
      return { result: undefined, output: isAllowed ? 'allowed' : 'rejected' }
    })
  } else if ('flood' in step) {
    for (let index = 0; index < step.flood; index += 1) {
      await turn.update({
        sessionUpdate: 'agent_message_chunk',
        content: { type: 'text', text: step.text ?? `${index} ` },
      })
    }
  } else if ('lose' in step) {
    turn.session.isLost = true
    throw new RequestError(-32603, step.lose)
  } else if ('fail' in step) throw new RequestError(-32603, step.fail)
  else if ('signIn' in step) throw RequestError.authRequired()
  else if ('crash' in step) process.exit(step.crash)
  else await new Promise(() => undefined)
}

async function speakUnasked(
  turn: Turn,
  { afterwards, steps = [], crash, goesOn }: Extract<ScriptStep, { afterwards: string }>,
): Promise<void> {
  if (afterwards) await turn.say(afterwards)
  await play(turn, steps, '')
  if (crash !== undefined) process.exit(crash)
  if (!goesOn) await tellCost(turn, 1)
}

async function tellTimes(turn: Turn, count: number, everyMs: number): Promise<void> {
  for (let word = 1; word <= count; word += 1) {
    const time = `t${(performance.timeOrigin + performance.now()).toFixed(1)}`
    await turn.say(word % 40 === 0 ? `**${time}**\n\n` : `${time} `)
    await turn.pause(everyMs)
  }
}

function tellCost(turn: Turn, amount: number): Promise<void> {
  return turn.update({ sessionUpdate: 'usage_update', used: 1, size: 100, cost: { amount, currency: 'USD' } })
}
