import { setTimeout as wait } from 'node:timers/promises'
import { discardFolder } from '../discardFolder.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { withTimeLimit } from '../withTimeLimit.ts'
import { agentRefusal, keepsTools } from './agentErrorMessage.ts'
import { type AgentSession, startAgentSession } from './agentSession.ts'
import type { AgentDefinition, WithoutTools } from './agentTable.ts'
import { askCodex } from './askCodex.ts'
import { findLentProgram, type LentProgram } from './lentPrograms.ts'
import { makeTaskFolder } from './taskFolders.ts'
import type { Place } from '../trust/trustedPlace.ts'

const LIMIT_MS = 90_000
/**
 * How long a question that isn't urgent waits for the end of the thread's first turn. That turn may take an
 * hour.
 */
const YIELD_LIMIT_MS = 10_000

/** Copilot's remarks about its disabled tools, which arrive as messages of the model. */
const ABOUT_TOOLS = /^Info: (Disabled tools|Unknown tool name)/

export type Errand = {
  definition: AgentDefinition
  config: ThreadConfig
  prompt: string
  host: Pick<HostContext, 'appVersion' | 'dataDir'>
  signal: AbortSignal
  /** The answer isn't urgent, so the question may wait a while for the thread's first turn to end. */
  yields?: boolean
}

/**
 * Asks an agent a single question, without giving it any tools. The question may quote untrusted text, and no
 * user is watching. A careful permission mode isn't enough, because some agents run commands without asking
 * even in that mode.
 */
export async function askOnce(options: Errand & { limitMs?: number }): Promise<string> {
  const { definition, limitMs = LIMIT_MS } = options
  const { withoutTools } = definition
  if (!withoutTools) throw keepsTools(definition)
  const errand = { ...options, signal: withTimeLimit(options.signal, limitMs) }
  try {
    if (withoutTools.usesAppServer) return await askCodex(errand)
    const lent = withoutTools.besideThread && findLentProgram(definition)
    const answer = lent && (await askBesideThread(errand, withoutTools, lent))
    return answer ?? (await askAlone(errand, withoutTools))
  } catch (error) {
    // The error itself may only say that an operation was aborted.
    if ((errand.signal.reason as Error | undefined)?.name === 'TimeoutError')
      throw new HostError(504, 'agent_silent', 'The agent did not answer in time.')
    throw agentRefusal(definition, error)
  }
}

/**
 * Asks the question in the process of a running thread. Returns undefined if it needs its own process, for
 * instance because the thread's process has ended.
 */
async function askBesideThread(
  errand: Errand,
  { sessionMeta, besideThread }: WithoutTools,
  lent: LentProgram,
): Promise<string | undefined> {
  const { signal } = errand
  const stopped = new Promise<never>((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true })
  })
  stopped.catch(() => undefined)
  const open = async () => {
    const session = await lent.session
    if (errand.yields && besideThread?.holdsUpTurns)
      await Promise.race([session.program.firstTurn, wait(YIELD_LIMIT_MS, undefined, { ref: false })])
    const cwd = await lent.errandFolder(errand.host)
    const definition = { ...errand.definition, sessionMeta }
    return openErrand({ ...errand, definition }, cwd, { session, replaces: false })
  }
  const opening = open().catch(() => undefined)
  const opened = await Promise.race([opening, stopped]).catch((error: unknown) => {
    void opening.then((late) => late?.session.close())
    throw error
  })
  if (!opened) return undefined
  const { session } = opened
  const isWithoutTools =
    !besideThread?.mode ||
    session.choices.some(({ role, current }) => role === 'mode' && current === besideThread.mode)
  try {
    return isWithoutTools ? await Promise.race([opened.answer(), stopped]) : undefined
  } catch (error) {
    if (signal.aborted) await session.cancel()
    else if ((await session.explain(error)) !== error) return undefined
    throw error
  } finally {
    await session.close()
  }
}

async function askAlone(
  errand: Errand,
  { args = [], env, sessionMeta, files }: WithoutTools,
): Promise<string> {
  const { definition } = errand
  const cwd = await makeTaskFolder(errand.host, files)
  try {
    const alone = {
      ...definition,
      // Kimi rejects these options after its command `acp`.
      args: [...args, ...definition.args],
      env: { ...definition.env, ...env },
      sessionMeta,
    }
    const { session, answer } = await openErrand({ ...errand, definition: alone }, cwd)
    try {
      return await answer()
    } catch (error) {
      throw await session.explain(error)
    } finally {
      await session.close()
    }
  } finally {
    await discardFolder(cwd)
  }
}

async function openErrand(
  { definition, config, prompt, host, signal }: Errand,
  cwd: Place,
  within?: { session: AgentSession; replaces: boolean },
): Promise<{ session: AgentSession; answer(): Promise<string> }> {
  let answer = ''
  let messageId: string | null | undefined
  const nothing = () => undefined
  const session = await startAgentSession({
    definition,
    within,
    runsNoCommands: true,
    cwd,
    mcpServers: [],
    appVersion: host.appVersion,
    signal,
    listener: {
      onUpdate(update) {
        if (update.sessionUpdate !== 'agent_message_chunk') return
        if (update.content.type !== 'text' || ABOUT_TOOLS.test(update.content.text)) return
        // Some agents send a second message about the account. Only the first one is the answer.
        if (messageId && update.messageId !== messageId) return
        messageId ??= update.messageId
        answer += update.content.text
      },
      onOptionsChanged: nothing,
      onCommandOutput: nothing,
      onPermission: () => Promise.resolve({ outcome: { outcome: 'cancelled' } }),
      onElicitation: () => Promise.resolve({ action: 'cancel' }),
    },
  })
  return {
    session,
    async answer() {
      // Don't set the mode, as another one might enable tools.
      await session.configure({ model: config.model, effort: config.effort, fast: config.fast })
      await session.prompt([{ type: 'text', text: prompt }])
      return answer.trim()
    },
  }
}
