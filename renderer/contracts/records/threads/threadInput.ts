import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'
import { TerminalSizeSchema } from '../../wire/terminalWatch.ts'
import { ProjectLocationSchema } from '../projects/location.ts'
import { McpServerConfigSchema } from '../extensions/mcpServer.ts'
import { PromptSegmentSchema } from './promptSegment.ts'
import { SessionRefSchema } from './thread.ts'
import { PresentationModeSchema, ThreadConfigSchema } from './threadConfig.ts'

/**
 * The user's answers to questions that an agent asked, either at the end of its message or in a separate
 * request.
 */
export const QuestionAnswerRecordSchema = lazy(() =>
  z.object({
    /** The assistant message that asked the questions. */
    sourceItemId: nonEmpty.optional(),
    questions: z.array(
      z.object({
        header: text.default(''),
        question: text,
        selected: z.array(z.object({ label: text, description: text.optional() })),
        customAnswer: text.optional(),
      }),
    ),
  }),
)
export type QuestionAnswerRecord = z.infer<typeof QuestionAnswerRecordSchema>

/** Maximum length of the parent conversation that a side chat sends as context. */
export const CONVERSATION_SNAPSHOT_MAX_CHARS = 400_000

/** Context that a client sends with a message but doesn't show as part of it. */
export const ClientContextSchema = lazy(() =>
  z.object({
    conversationSnapshot: z
      .object({
        text,
        /**
         * Where the items are in the text. The host leaves out those that the agent already has. Open items
         * can still change, however old they are.
         */
        items: z
          .array(z.object({ id: nonEmpty, start: count, end: count, isOpen: flag.optional() }))
          .optional(),
      })
      .optional(),
    /** The tab that the user is viewing in the browser that runs this client. Empty if unknown. */
    browserFocus: z
      .object({
        activeTab: z.object({ tabId: z.number(), title: text.optional(), url: text.optional() }).optional(),
      })
      .optional(),
  }),
)
export type ClientContext = z.infer<typeof ClientContextSchema>

/**
 * How a message from the user answers an open request of the agent. For example, a message that the user
 * sends while the agent waits for a permission denies it.
 */
export const MessageAnswerSchema = lazy(() => z.object({ requestId: nonEmpty, response: z.unknown() }))
export type MessageAnswer = z.infer<typeof MessageAnswerSchema>

/**
 * A message for an agent that is already working. The agent gets it either at the next opportunity (a steer)
 * or after its turn (the follow-up queue).
 */
export const SteerInputSchema = lazy(() =>
  z.object({
    threadId: nonEmpty,
    prompt: text,
    segments: z.array(PromptSegmentSchema).optional(),
    config: ThreadConfigSchema,
    /**
     * Set if the user didn't change the permissions for this message. The host then ignores the permissions
     * in `config` and keeps those that it has stored, because the user may have restricted the agent on
     * another device.
     */
    keepsPermissions: z.literal(true).optional(),
    clientContext: ClientContextSchema.optional(),
    /**
     * The id of the message. By this id, the host also recognizes a retry, so that the agent doesn't get the
     * message twice.
     */
    userMessageItemId: nonEmpty.optional(),
    /**
     * Set if this message also answers an open request of the agent, for example by denying a permission. The
     * host stores the message before it answers, so that the agent always learns why it was refused. If the
     * request was answered earlier, the agent still gets the message. Only for hosts that declare the
     * capability `answeringMessages`.
     */
    answers: MessageAnswerSchema.optional(),
  }),
)
export type SteerInput = z.infer<typeof SteerInputSchema>

export const ThreadInputSchema = lazy(() =>
  SteerInputSchema.extend({
    modelSwitchItemId: nonEmpty.optional(),
    questionAnswer: QuestionAnswerRecordSchema.optional(),
    /**
     * Makes the host start the agent if it isn't running. Without this, the host would return an error and
     * the client would have to start the agent, but the user may have closed the client by then. Older hosts
     * ignore it.
     */
    startsAgent: z.literal(true).optional(),
  }),
)
export type ThreadInput = z.infer<typeof ThreadInputSchema>

/** How an agent gets the conversation so far when it takes over a thread from another agent. */
export const HandoffStrategySchema = lazy(() => z.enum(['thread-transcript', 'context-file']))
export type HandoffStrategy = z.infer<typeof HandoffStrategySchema>

export const ProviderSwitchSchema = lazy(() =>
  z.object({
    fromAgentKind: nonEmpty,
    handoffItemId: nonEmpty,
    contextStrategy: HandoffStrategySchema,
  }),
)
export type ProviderSwitch = z.infer<typeof ProviderSwitchSchema>

export const ThreadStartSchema = lazy(() =>
  ThreadInputSchema.extend({
    projectLocation: ProjectLocationSchema,
    agentKind: nonEmpty,
    agentInstanceId: nonEmpty.optional(),
    initialSize: TerminalSizeSchema,
    /** Set only if the agent resumes its own earlier session. */
    sessionRef: SessionRefSchema.optional(),
    presentationMode: PresentationModeSchema.optional(),
    previousTurnModel: text.optional(),
    providerSwitch: ProviderSwitchSchema.optional(),
    mentionHandoff: z.literal(true).optional(),
    mcpServers: z.array(McpServerConfigSchema).optional(),
    disabledBuiltInMcpServers: z.record(nonEmpty, flag).optional(),
    disabledBuiltInMcpTools: z.record(nonEmpty, z.array(nonEmpty)).optional(),
  }),
)
export type ThreadStart = z.infer<typeof ThreadStartSchema>

/** The context of one agent's session, extracted for the next agent. */
export const ExtractedContextSchema = lazy(() =>
  z.object({
    summary: text,
    sourceProvider: nonEmpty,
    sourceSessionId: text,
    worktreePath: text.optional(),
    extractedAt: text,
    /** What the text in `summary` is: a `summary`, or the `transcript` of the conversation. */
    contentKind: nonEmpty,
  }),
)
export type ExtractedContext = z.infer<typeof ExtractedContextSchema>
