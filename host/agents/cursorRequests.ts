import type {
  ClientApp,
  CreateElicitationRequest,
  CreateElicitationResponse,
  PermissionOption,
  RequestPermissionRequest,
} from '@agentclientprotocol/sdk/unstable'
import * as z from 'zod'
import type { SessionListener } from './agentSession.ts'

/*
 * Cursor asks the user questions through requests that aren't part of the protocol. This answers them,
 * because Cursor would otherwise continue without an answer, or keep waiting.
 */

const Questions = z.object({
  title: z.string().optional(),
  questions: z.array(
    z.object({
      id: z.string(),
      prompt: z.string(),
      options: z.array(z.object({ id: z.string(), label: z.string() })).default([]),
      allowMultiple: z.boolean().optional(),
    }),
  ),
})
type Questions = z.infer<typeof Questions>

const Plan = z.object({
  toolCallId: z.string(),
  name: z.string().optional(),
  overview: z.string().optional(),
  plan: z.string(),
})
type Plan = z.infer<typeof Plan>

const PLAN_OPTIONS: PermissionOption[] = [
  { optionId: 'accept', name: 'Approve', kind: 'allow_once' },
  { optionId: 'reject', name: 'No, keep planning', kind: 'reject_once' },
]

/** `untilTakenBack` returns a signal that aborts when the answer is no longer wanted. */
export function answerCursor(
  app: ClientApp,
  listener: Pick<SessionListener, 'onElicitation' | 'onPermission' | 'onUpdate'>,
  untilTakenBack: (signal: AbortSignal) => AbortSignal,
): void {
  // Accept the names of Cursor's requests with and without the underscore that the protocol requires for
  // extensions.
  for (const prefix of ['', '_']) {
    app.onRequest(
      `${prefix}cursor/ask_question`,
      (params) => Questions.parse(params),
      async ({ params, signal }) => ({
        outcome: toAnswers(params, await listener.onElicitation(toForm(params), untilTakenBack(signal))),
      }),
    )
    app.onRequest(
      `${prefix}cursor/create_plan`,
      (params) => Plan.parse(params),
      async ({ params, signal }) => {
        const { toolCallId } = params
        const { outcome } = await listener.onPermission(toProposal(params), untilTakenBack(signal))
        const isAccepted = outcome.outcome === 'selected' && outcome.optionId === 'accept'
        const status = isAccepted ? 'completed' : 'failed'
        listener.onUpdate({ sessionUpdate: 'tool_call_update', toolCallId, status })
        if (outcome.outcome === 'cancelled') return { outcome }
        return { outcome: { outcome: isAccepted ? 'accepted' : 'rejected' } }
      },
    )
  }
}

/**
 * Converts the questions into a form like Claude's, in which each choice has a
 * second field for the user's own words.
 */
function toForm({ title, questions }: Questions): CreateElicitationRequest {
  const fields = questions.flatMap(({ id, prompt, options, allowMultiple }) => {
    const choices = options.map(({ label }) => ({ const: label, title: label }))
    const field = allowMultiple
      ? { type: 'array', description: prompt, items: { anyOf: choices } }
      : { type: 'string', description: prompt, oneOf: choices }
    return [
      [id, field],
      [`${id}_custom`, { type: 'string' }],
    ]
  })
  const requestedSchema = { type: 'object', properties: Object.fromEntries(fields) as object }
  const message = questions.length === 1 ? questions[0]!.prompt : (title ?? '')
  return { mode: 'form', message, requestedSchema } as CreateElicitationRequest
}

function toAnswers({ questions }: Questions, answer: CreateElicitationResponse): object {
  if (answer.action === 'cancel') return { outcome: 'cancelled' }
  if (answer.action !== 'accept') return { outcome: 'skipped' }
  const content = (answer.content ?? {}) as Record<string, string | string[] | undefined>
  const answers = questions.map(({ id, options }) => {
    const chosen = [content[id] ?? []].flat()
    const freeformText = content[`${id}_custom`]
    return {
      questionId: id,
      selectedOptionIds: options.flatMap((option) => (chosen.includes(option.label) ? option.id : [])),
      ...(freeformText && { freeformText }),
    }
  })
  return { outcome: 'answered', answers }
}

function toProposal({ toolCallId, name, overview, plan }: Plan): RequestPermissionRequest {
  const title = name ?? overview ?? 'Plan'
  return {
    // Cursor doesn't name the session, as each process has only one.
    sessionId: '',
    toolCall: { toolCallId, title, kind: 'switch_mode', rawInput: { plan } },
    options: PLAN_OPTIONS,
  }
}
