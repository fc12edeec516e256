import type { ContentBlock } from '@agentclientprotocol/sdk/unstable'
import type { AgentSession } from '../agents/agentSession.ts'
import type { Delegation } from '../crossagents/delegation.ts'
import { memoryBriefing } from '../memory/memoryBriefing.ts'
import type { AgentContext } from './agentContext.ts'
import { findNamedFiles, type NamedFiles } from './namedFiles.ts'
import { isSlashCommand, type PromptInput, toPromptBlocks } from './promptInput.ts'
import type { Failure } from './turnOutcome.ts'
import { VISUAL_FORMATS } from './visualFormats.ts'

type Parts = {
  agent: AgentSession
  context: AgentContext
  delegation: Delegation | undefined
  cwd(): string
}

/** A message that begins a turn, together with everything that the agent doesn't know yet. */
export type OpeningPrompt = {
  blocks: ContentBlock[]
  /** Whether it contains the earlier conversation. */
  withTranscript: boolean
  /** Call if the turn has failed, so that what the agent hasn't read is sent again. */
  noteFailure(failure: Failure): void
}

/** Writes what an agent gets to read, and keeps track of what the agent knows. */
export class PromptWriter {
  readonly #parts: Parts
  /** Whether the agent needs the earlier conversation and the user's memories with its next message. */
  #isAgentNew: boolean

  constructor(parts: Parts) {
    this.#parts = parts
    this.#isAgentNew = !parts.agent.isResumed
  }

  findFiles(input: PromptInput): Promise<NamedFiles> {
    const { agent, cwd } = this.#parts
    return findNamedFiles(input, cwd(), agent.about.agentCapabilities?.promptCapabilities)
  }

  /**
   * Writes the prompt for a message that begins a turn. Call this only if the prompt will be sent, because
   * everything that the agent needs to be told only once counts as told then.
   */
  open(input: PromptInput, files: NamedFiles): OpeningPrompt {
    const { agent, context, delegation } = this.#parts
    const isNew = this.#isAgentNew
    this.#isAgentNew = false
    const transcript = isNew ? context.transcript() : undefined
    const message = this.write({ ...input, transcript, appContext: context.takeAppContext() }, files)
    const snapshot = input.clientContext?.conversationSnapshot
    if (snapshot) context.parentNews.noteTold(agent.id, snapshot)
    const forNewAgents = [
      memoryBriefing(context.memories()),
      agent.hasInstructions ? undefined : VISUAL_FORMATS,
    ]
    const background = (isNew ? forNewAgents : []).flatMap((text) =>
      text ? { type: 'text' as const, text, _meta: { background: true } } : [],
    )
    const briefing = delegation?.takeBriefing() ?? []
    return {
      // Put the background after the message, because some agents name the conversation after the first words
      // of the prompt.
      blocks: isSlashCommand(message)
        ? [...message, ...background, ...briefing]
        : [...briefing, ...message, ...background],
      withTranscript: isNew,
      noteFailure: ({ isSignedOut }) => {
        if (snapshot) context.parentNews.forget()
        // No model has read the prompt.
        if (!isSignedOut) return
        this.#isAgentNew ||= isNew
        delegation?.forgetBriefing()
      },
    }
  }

  /** Converts a message into what the agent gets. */
  write(input: PromptInput, files: NamedFiles): ContentBlock[] {
    const { agent, context, cwd } = this.#parts
    const { readThread, parentNews } = context
    const { clientContext } = input
    const snapshot = clientContext?.conversationSnapshot
    const conversationSnapshot = snapshot && parentNews.since(agent.id, snapshot)
    return toPromptBlocks(
      {
        ...input,
        readThread,
        ...(snapshot && { clientContext: { ...clientContext, conversationSnapshot } }),
      },
      cwd(),
      files,
    )
  }
}
