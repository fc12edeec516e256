import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { ThreadConfig } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { ExtractedContext } from '../../renderer/contracts/records/threads/threadInput.ts'
import { agentRefusal } from '../agents/agentErrorMessage.ts'
import { startAgentSession } from '../agents/agentSession.ts'
import { askOnce } from '../agents/askOnce.ts'
import { HostError } from '../http/hostError.ts'
import { trustedPlace } from '../trust/trustedPlace.ts'
import { requireThread } from './threadCommands.ts'
import type { ThreadParts } from './threadParts.ts'
import { withTimeLimit } from '../withTimeLimit.ts'

const LOAD_LIMIT_MS = 60_000
const MAX_LENGTH = 200_000
const TASK =
  'Summarize the conversation below for another agent that takes it over: what the user wants, what was decided and done, and what is left. Answer with nothing else.'
const SPEAKERS = { user_message_chunk: 'User', agent_message_chunk: 'Agent' }

/**
 * Returns the content of a conversation that only the agent has stored, not the host. The agent sends the old
 * messages again, and also summarizes them if it can run without tools.
 */
export async function extractContext(
  { host, agents, threads }: ThreadParts,
  request: { threadId: string; selection: ThreadConfig },
  signal: AbortSignal,
): Promise<ExtractedContext> {
  // Always use the thread's own session and folder, whatever the client sends.
  const { id, agentKind, sessionRef, worktreePath } = requireThread(host, request.threadId)
  if (!sessionRef) throw new HostError(409, 'no_session', 'This thread has no session to read.')
  const definition = agents.require(agentKind, request.selection)
  const cwd = await trustedPlace(locationHostPath(threads.locationOf(id)))
  let said = ''
  let speaker: string | undefined
  const nothing = () => undefined
  const session = await startAgentSession({
    definition,
    cwd,
    resume: sessionRef.providerSessionId,
    mcpServers: [],
    runsNoCommands: true,
    appVersion: host.appVersion,
    signal: withTimeLimit(signal, LOAD_LIMIT_MS),
    listener: {
      onReplay(update, subSessionId) {
        // Messages to and from sub-agents aren't part of the conversation.
        if (subSessionId) return
        if (update.sessionUpdate !== 'user_message_chunk' && update.sessionUpdate !== 'agent_message_chunk')
          return
        if (update.content.type !== 'text') return
        const next = SPEAKERS[update.sessionUpdate]
        said += (next === speaker ? '' : `\n\n${next}: `) + update.content.text
        speaker = next
      },
      onUpdate: nothing,
      onOptionsChanged: nothing,
      onCommandOutput: nothing,
      onPermission: () => Promise.resolve({ outcome: { outcome: 'cancelled' } }),
      onElicitation: () => Promise.resolve({ action: 'cancel' }),
    },
  }).catch((error: unknown) => {
    throw agentRefusal(definition, error)
  })
  await session.close()
  const transcript = said.trim().slice(-MAX_LENGTH)
  if (!transcript)
    throw new HostError(422, 'no_context', `${definition.label} did not repeat this conversation.`)

  const prompt = `${TASK}\n\n${transcript}`
  const summary = await askOnce({ definition, config: request.selection, prompt, host, signal }).catch(
    (error: unknown) => {
      // The tools of some agents can't be turned off. The transcript then has to do.
      if (error instanceof HostError && error.code === 'one_shot_unsupported') return undefined
      throw error
    },
  )
  return {
    summary: summary || transcript,
    contentKind: summary ? 'summary' : 'transcript',
    sourceProvider: agentKind,
    sourceSessionId: sessionRef.providerSessionId,
    ...(worktreePath && { worktreePath }),
    extractedAt: new Date().toISOString(),
  }
}
