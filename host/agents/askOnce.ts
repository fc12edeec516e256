import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { startAgentSession } from './agentSession.ts'
import type { AgentDefinition } from './agentTable.ts'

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
  const session = await startAgentSession({
    definition,
    cwd,
    mcpServers: [],
    appVersion,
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
  const stop = () => void session.close().catch(nothing)
  const limit = AbortSignal.any([signal, AbortSignal.timeout(LIMIT_MS)])
  limit.addEventListener('abort', stop)
  try {
    await session.configure(config)
    await session.prompt([{ type: 'text', text: prompt }])
    return answer.trim()
  } finally {
    limit.removeEventListener('abort', stop)
    await session.close()
    await rm(cwd, { recursive: true, force: true })
  }
}
