import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { startAgentSession } from './agentSession.ts'
import type { AgentDefinition } from './agentTable.ts'
import type { SessionChoice } from './sessionOptions.ts'

const LIMIT_MS = 90_000

/** Has an agent answer one question by words alone: in an empty folder, and with no right to do anything. */
export async function askOnce(options: {
  definition: AgentDefinition
  config: ThreadConfig
  prompt: string
  appVersion: string
  signal: AbortSignal
}): Promise<string> {
  const { definition, config, prompt, appVersion, signal } = options
  const cwd = await mkdtemp(join(tmpdir(), 'quorvane-question-'))
  let answer = ''
  let messageId: string | null | undefined
  const nothing = () => undefined
  try {
    const session = await startAgentSession({
      definition,
      cwd,
      mcpServers: [],
      appVersion,
      signal: AbortSignal.any([signal, AbortSignal.timeout(LIMIT_MS)]),
      listener: {
        onUpdate(update) {
          if (update.sessionUpdate !== 'agent_message_chunk') return
          // Some agents add a message of their own about the account.
          if (messageId && update.messageId !== messageId) return
          messageId ??= update.messageId
          if (update.content.type === 'text') answer += update.content.text
        },
        onOptionsChanged: nothing,
        onCommandOutput: nothing,
        onPermission: () => Promise.resolve({ outcome: { outcome: 'cancelled' } }),
        onElicitation: () => Promise.resolve({ action: 'cancel' }),
      },
    })
    try {
      await session.configure(withoutRights(config, session.choices))
      await session.prompt([{ type: 'text', text: prompt }])
      return answer.trim()
    } finally {
      await session.close()
    }
  } finally {
    await rm(cwd, { recursive: true, force: true })
  }
}

/**
 * The question may quote what strangers wrote, and nobody watches the answer being made. So the agent works in a mode in
 * which it may only read or has to ask, whatever it does by default.
 */
function withoutRights(config: ThreadConfig, choices: readonly SessionChoice[]): ThreadConfig {
  const modes = choices.find(({ role }) => role === 'mode')?.values.map(({ value }) => value) ?? []
  const careful = CAREFUL_MODES.flatMap((name) => modes.find((mode) => name.test(mode)) ?? [])[0]
  return { ...config, mode: careful === 'plan' ? 'plan' : 'agent', approvalPolicy: careful }
}

/** Planning comes last, since it has its own idea of what an answer is. */
const CAREFUL_MODES = [/read.?only/i, /^(default|ask)$/i, /^plan$/]
