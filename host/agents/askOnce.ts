import { mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import { discardFolder } from '../discardFolder.ts'
import { HostError } from '../http/hostError.ts'
import { agentRefusal } from './agentErrorMessage.ts'
import { startAgentSession } from './agentSession.ts'
import type { AgentDefinition } from './agentTable.ts'

const LIMIT_MS = 90_000

/** Agents remember these sessions like any other; their folder tells them apart. */
export const ERRAND_FOLDER_PREFIX = 'quorvane-question-'

/** Copilot remarks on its missing tools in the voice of its model. */
const ABOUT_TOOLS = /^Info: (Disabled tools|Unknown tool name)/

/**
 * Has an agent answer one question by words alone. The question may quote what strangers wrote, and nobody watches the
 * answer being made. A careful mode is not enough for that: some agents run commands in theirs without asking.
 */
export async function askOnce(options: {
  definition: AgentDefinition
  config: ThreadConfig
  prompt: string
  appVersion: string
  signal: AbortSignal
  limitMs?: number
}): Promise<string> {
  const { definition, config, prompt, appVersion, signal } = options
  const { withoutTools } = definition
  if (!withoutTools) {
    const message = `${definition.label} cannot write texts in the background: its tools cannot be switched off.`
    throw new HostError(422, 'one_shot_unsupported', message)
  }
  const { args = [], env, sessionMeta, files = {} } = withoutTools
  const cwd = await mkdtemp(join(tmpdir(), ERRAND_FOLDER_PREFIX))
  let answer = ''
  let messageId: string | null | undefined
  const nothing = () => undefined
  try {
    for (const [name, text] of Object.entries(files)) await writeFile(join(cwd, name), text)
    const session = await startAgentSession({
      definition: {
        ...definition,
        args: [...definition.args, ...args],
        env: { ...definition.env, ...env },
        sessionMeta,
      },
      runsNoCommands: true,
      cwd,
      mcpServers: [],
      appVersion,
      signal: AbortSignal.any([signal, AbortSignal.timeout(options.limitMs ?? LIMIT_MS)]),
      listener: {
        onUpdate(update) {
          if (update.sessionUpdate !== 'agent_message_chunk') return
          if (update.content.type !== 'text' || ABOUT_TOOLS.test(update.content.text)) return
          // Some agents add a message of their own about the account.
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
    try {
      // Another mode might bring tools back.
      await session.configure({ model: config.model, effort: config.effort, fast: config.fast })
      await session.prompt([{ type: 'text', text: prompt }])
      return answer.trim()
    } catch (error) {
      throw await session.explain(error)
    } finally {
      await session.close()
    }
  } catch (error) {
    throw agentRefusal(definition, error)
  } finally {
    await discardFolder(cwd)
  }
}
