import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { TerminalSizeSchema } from '../../wire/terminalWatch.ts'
import { ProjectLocationSchema } from '../projects/location.ts'
import { McpServerConfigSchema } from '../extensions/mcpServer.ts'
import { PromptSegmentSchema } from './promptSegment.ts'
import { SessionRefSchema } from './thread.ts'
import { PresentationModeSchema, ThreadConfigSchema } from './threadConfig.ts'

/** What the user answered to the questions at the end of an assistant message, or to a question request. */
export const QuestionAnswerRecordSchema = lazy(() =>
  z.object({
    /** The assistant message whose form is answered. */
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

/** Longest text of a parent conversation that a side chat sends along. */
export const CONVERSATION_SNAPSHOT_MAX_CHARS = 400_000

/** Background that a client attaches to an input without showing it as part of the message. */
export const ClientContextSchema = lazy(() =>
  z.object({
    conversationSnapshot: z.object({ text }).optional(),
    /** What the user looks at in the browser that hosts this client; empty when that can't be told. */
    browserFocus: z
      .object({
        activeTab: z.object({ tabId: z.number(), title: text.optional(), url: text.optional() }).optional(),
      })
      .optional(),
  }),
)
export type ClientContext = z.infer<typeof ClientContextSchema>

/** The answer that a message gives by itself: to write to an agent that asks for permission is to say no. */
export const MessageAnswerSchema = lazy(() => z.object({ requestId: nonEmpty, response: z.unknown() }))
export type MessageAnswer = z.infer<typeof MessageAnswerSchema>

/** Input that waits for the running agent, as a steer or in the follow-up queue. */
export const SteerInputSchema = lazy(() =>
  z.object({
    threadId: nonEmpty,
    prompt: text,
    segments: z.array(PromptSegmentSchema).optional(),
    config: ThreadConfigSchema,
    /**
     * The user has chosen no other permissions for it. Those that the host knows hold, then: another device may have forbidden
     * something of which this window has yet to hear.
     */
    keepsPermissions: z.literal(true).optional(),
    clientContext: ClientContextSchema.optional(),
    /** Doubles as the command id on a paired host, so that the same message is never sent twice. */
    userMessageItemId: nonEmpty.optional(),
    /**
     * The host gives this answer once it has stored the message, so that no agent is refused without hearing why. If another
     * answer was quicker, the agent gets the message all the same. Only for hosts that declare `answeringMessages`.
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
     * Should no agent run, the host starts it with this message. Whoever had to be told first, and to ask for that, may have
     * been closed meanwhile. Older hosts refuse such a message.
     */
    startsAgent: z.literal(true).optional(),
  }),
)
export type ThreadInput = z.infer<typeof ThreadInputSchema>

/** How the new agent learns what was said before. */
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
    /** Only when the agent takes up its own earlier session. */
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

/** What one agent session left behind for the next agent. */
export const ExtractedContextSchema = lazy(() =>
  z.object({
    summary: text,
    sourceProvider: nonEmpty,
    sourceSessionId: text,
    worktreePath: text.optional(),
    extractedAt: text,
    /** `transcript` when the client built it from the conversation. */
    contentKind: nonEmpty,
  }),
)
export type ExtractedContext = z.infer<typeof ExtractedContextSchema>
