/*
 * Translates one move of the fake model into the events that a particular streaming API would
 * send. The server picks a dialect by request path, sends its extra headers, writes each event as
 * a server-sent event, and finishes with `last` if there is one. Troubles are dealt with before
 * that, so the event functions receive only answers: either text or one tool call.
 */
import { randomUUID } from 'node:crypto'

/** What the fake model does next. */
export type Move = Answer | Trouble

/**
 * Only the `responses` dialect passes `namespace` on; the others ignore it.
 */
export type Answer = { text: string } | { tool: string; input: object; namespace?: string }

/** How a service fails: with an error, or by never answering. */
export type Trouble = { status: number; error: string } | 'silence'

/** How one kind of model service streams an answer. */
export type Dialect = {
  /**
   * Tested against the URL's path without its query, so `?alt=sse` doesn't stop a match.
   */
  path: RegExp
  events(move: Answer): object[]
  /**
   * Sent as it stands after the events, not encoded as JSON.
   */
  last?: string
  headers?: Record<string, string>
}

/** The token counts that the fake model reports with every answer. */
export const TOKENS = { input: 1000, output: 20 }

const newId = (prefix: string) => `${prefix}_${randomUUID().replaceAll('-', '').slice(0, 20)}`

function anthropic(move: Answer): object[] {
  const usage = { input_tokens: TOKENS.input, output_tokens: TOKENS.output }
  const message = {
    id: newId('msg'),
    type: 'message',
    role: 'assistant',
    model: 'claude-sonnet-4-5',
    content: [],
    usage,
  }
  // A tool's input starts as an empty object, and the real input follows as JSON text in a single
  // delta.
  const [block, delta] =
    'text' in move
      ? [
          { type: 'text', text: '' },
          { type: 'text_delta', text: move.text },
        ]
      : [
          { type: 'tool_use', id: newId('toolu'), name: move.tool, input: {} },
          { type: 'input_json_delta', partial_json: JSON.stringify(move.input) },
        ]
  return [
    { type: 'message_start', message },
    { type: 'content_block_start', index: 0, content_block: block },
    { type: 'content_block_delta', index: 0, delta },
    { type: 'content_block_stop', index: 0 },
    { type: 'message_delta', delta: { stop_reason: 'text' in move ? 'end_turn' : 'tool_use' }, usage },
    { type: 'message_stop' },
  ]
}

function chatCompletions(move: Answer): object[] {
  const chunk = { id: newId('chat'), object: 'chat.completion.chunk', created: 1, model: 'stand-in' }
  // This is `false` for a text move, which also selects the finish reason `stop` below.
  const call = 'tool' in move && { name: move.tool, arguments: JSON.stringify(move.input) }
  const delta =
    'text' in move
      ? { content: move.text }
      : { tool_calls: [{ index: 0, id: newId('call'), type: 'function', function: call }] }
  const usage = {
    prompt_tokens: TOKENS.input,
    completion_tokens: TOKENS.output,
    total_tokens: TOKENS.input + TOKENS.output,
  }
  return [
    { ...chunk, choices: [{ index: 0, delta: { role: 'assistant', ...delta } }] },
    { ...chunk, choices: [{ index: 0, delta: {}, finish_reason: call ? 'tool_calls' : 'stop' }], usage },
  ]
}

function responses(move: Answer): object[] {
  const id = newId('resp')
  const usage = {
    input_tokens: TOKENS.input,
    output_tokens: TOKENS.output,
    total_tokens: TOKENS.input + TOKENS.output,
  }
  const message = { type: 'message', id: newId('msg'), role: 'assistant' }
  // Text is announced, streamed and then repeated whole in the finished item, with the same
  // message id throughout. A tool call comes only as a finished item, and `JSON.stringify` drops
  // its `namespace` when that is undefined.
  const output =
    'text' in move
      ? [
          { type: 'response.output_item.added', item: { ...message, content: [] } },
          { type: 'response.output_text.delta', delta: move.text },
          {
            type: 'response.output_item.done',
            item: { ...message, content: [{ type: 'output_text', text: move.text }] },
          },
        ]
      : [
          {
            type: 'response.output_item.done',
            item: {
              type: 'function_call',
              call_id: newId('call'),
              name: move.tool,
              namespace: move.namespace,
              arguments: JSON.stringify(move.input),
            },
          },
        ]
  return [
    { type: 'response.created', response: { id } },
    ...output,
    { type: 'response.completed', response: { id, usage } },
  ]
}

/**
 * The whole answer fits in one event. Arguments stay an object here, not a JSON string, and the
 * finish reason is `STOP` even for a tool call. The usage total is 1000 + 20 = 1020.
 */
function gemini(move: Answer): object[] {
  const part = 'text' in move ? { text: move.text } : { functionCall: { name: move.tool, args: move.input } }
  const usageMetadata = {
    promptTokenCount: TOKENS.input,
    candidatesTokenCount: TOKENS.output,
    totalTokenCount: TOKENS.input + TOKENS.output,
  }
  return [
    { candidates: [{ content: { role: 'model', parts: [part] }, finishReason: 'STOP' }], usageMetadata },
  ]
}

/**
 * The first matching path wins. The patterns are anchored only at the end, so any prefix is
 * accepted: `/v1/messages` and `/messages` both select the first entry.
 */
export const DIALECTS: readonly Dialect[] = [
  { path: /\/messages$/, events: anthropic },
  { path: /\/chat\/completions$/, events: chatCompletions, last: '[DONE]' },
  {
    path: /\/responses$/,
    events: responses,
    headers: {
      'x-codex-primary-used-percent': '42',
      'x-codex-primary-window-minutes': '300',
      'x-codex-primary-reset-at': '4000000000',
    },
  },
  { path: /:streamGenerateContent$/, events: gemini },
]
