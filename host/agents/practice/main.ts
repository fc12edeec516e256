import { randomUUID } from 'node:crypto'
import { Readable, Writable } from 'node:stream'
import { fileURLToPath } from 'node:url'
import {
  agent,
  methods,
  ndJsonStream,
  PROTOCOL_VERSION,
  RequestError,
  type AgentContext,
  type ContentBlock,
  type McpServer,
  type PromptRequest,
  type PromptResponse,
  type SessionConfigOption,
} from '@agentclientprotocol/sdk/unstable'
import { account } from './account.ts'
import { ClaudeInbox } from './claudeInbox.ts'
import { answer, COMMANDS } from './conversation.ts'
import { readEarlierSessions } from './earlierSessions.ts'
import { play, readScript } from './script.ts'
import { configOptions, CONTEXT_SIZE, newSession, PACE_MS } from './settings.ts'
import { Turn, TurnCancelled, type PracticeSession } from './turn.ts'

/* The practice agent: a separate program that speaks the same protocol as every other agent. */

type Session = PracticeSession & { running?: AbortController; inbox?: ClaudeInbox | undefined }

/**
 * Usually, the practice agent accepts messages during a turn only while it listens for them. Tests can make it
 * accept them as Claude does.
 */
const acceptsLikeClaude = process.env.PRACTICE_STEERING === 'claude'

const sessions = new Map<string, Session>()
/** How much each turn fills the context. There is no model, but this lets users see it fill up. */
const TOKENS_PER_TURN = 3000
const USAGE_PER_TURN = { inputTokens: 2400, outputTokens: 600, totalTokens: TOKENS_PER_TURN }

function open(
  sessionId: string,
  { cwd, mcpServers = [] }: { cwd: string; mcpServers?: McpServer[] },
): { configOptions: SessionConfigOption[] } {
  const session = newSession(cwd)
  session.mcpServers = mcpServers
  sessions.set(sessionId, session)
  return { configOptions: configOptions(session) }
}

const readSteering = (params: unknown) => params as { sessionId: string; prompt: ContentBlock[] }

function requireSession(sessionId: string): Session {
  const session = sessions.get(sessionId)
  if (session && !session.isLost) return session
  throw RequestError.resourceNotFound(sessionId)
}

const app = agent({ name: 'practice' })
  .onRequest(methods.agent.initialize, () => ({
    protocolVersion: PROTOCOL_VERSION,
    agentInfo: {
      name: 'practice',
      title: 'Practice agent',
      version: process.env.PRACTICE_VERSION ?? '1.0.0',
    },
    authMethods: account?.methods ?? [],
    _meta: { steering: { supported: true } },
    agentCapabilities: {
      ...(account && { auth: { logout: {} } }),
      loadSession: true,
      sessionCapabilities: { resume: {}, close: {}, list: {} },
      mcpCapabilities: { http: true },
      promptCapabilities: { image: true },
    },
  }))
  .onRequest(methods.agent.authenticate, () => account?.signIn() ?? {})
  .onRequest(methods.agent.logout, () => account?.signOut() ?? {})
  .onRequest(methods.agent.session.new, ({ params, client }) => {
    account?.requireSignIn()
    const sessionId = randomUUID()
    const opened = open(sessionId, params)
    offerCommands(client, sessionId)
    return { sessionId, ...opened }
  })
  .onRequest(methods.agent.session.resume, ({ params, client }) => {
    account?.requireSignIn()
    offerCommands(client, params.sessionId)
    return open(params.sessionId, params)
  })
  .onRequest(methods.agent.session.list, () => ({
    sessions: readEarlierSessions().map(({ updates: _unlisted, ...session }) => session),
  }))
  .onRequest(methods.agent.session.load, async ({ params, client }) => {
    const content = { type: 'text', text: 'We practised.' } as const
    const { sessionId } = params
    const earlier = readEarlierSessions().find((session) => session.sessionId === sessionId)
    for (const update of earlier?.updates ?? [{ sessionUpdate: 'agent_message_chunk', content } as const])
      await client.notify(methods.client.session.update, {
        sessionId: ('bySubAgent' in update && update.bySubAgent) || sessionId,
        update,
      })
    return open(params.sessionId, params)
  })
  .onRequest(methods.agent.session.close, ({ params }) => {
    sessions.delete(params.sessionId)
    return {}
  })
  .onRequest(methods.agent.session.setConfigOption, ({ params }) => {
    const session = requireSession(params.sessionId)
    const { configId, value } = params
    if (configId === 'model' || configId === 'effort' || configId === 'mode')
      session[configId] = String(value)
    return { configOptions: configOptions(session) }
  })
  .onNotification(methods.agent.session.cancel, ({ params }) =>
    sessions.get(params.sessionId)?.running?.abort(),
  )
  .onRequest('_session/steering', readSteering, ({ params }) => {
    const { heard, inbox } = requireSession(params.sessionId)
    heard?.push(params.prompt.map(textOf).join(' '))
    if (heard) inbox?.acceptRead(params.prompt)
    else inbox?.accept(params.prompt)
    return { outcome: heard || inbox ? 'injected' : 'promptRequired' }
  })
  .onRequest(methods.agent.session.prompt, async ({ params, client }) => {
    const session = requireSession(params.sessionId)
    const work = (prompt: ContentBlock[]) => answerPrompt(session, { ...params, prompt }, client)
    if (!acceptsLikeClaude) return work(params.prompt)
    const inbox = (session.inbox = new ClaudeInbox(client))
    inbox.accept(params.prompt)
    return inbox
      .workThrough(work, () => session.hasSpoken === true)
      .finally(() => (session.inbox = undefined))
  })

async function answerPrompt(
  session: Session,
  params: PromptRequest,
  client: AgentContext,
): Promise<PromptResponse> {
  session.hasSpoken = false
  session.running = new AbortController()
  const told = params.prompt.map(textOf).join('\n\n')
  const said = params.prompt.filter(({ _meta }) => !_meta?.background)
  // Attached files come before the words that say what to do, so skip them.
  const firstWords = said.findIndex(({ type }) => type === 'text')
  const prompt = said.slice(Math.max(firstWords, 0)).map(textOf).join(' ')
  const turn = new Turn({
    client,
    sessionId: params.sessionId,
    session,
    prompt: params.prompt,
    signal: session.running.signal,
    paceMs: PACE_MS[session.model] ?? 0,
  })
  try {
    // A prompt without a message from the user contains the results of delegated work. The practice agent
    // only repeats them.
    if (params.prompt.every(({ _meta }) => _meta?.background)) return await play(turn, [{ echo: true }], told)
    const script = readScript(prompt)
    if (script) return await play(turn, script, told)
    session.usedTokens = Math.min(CONTEXT_SIZE, session.usedTokens + TOKENS_PER_TURN)
    await answer(turn, prompt)
    await turn.reportUsage()
    return { stopReason: 'end_turn', usage: USAGE_PER_TURN }
  } catch (error) {
    if (error instanceof TurnCancelled) return { stopReason: 'cancelled' }
    throw error
  } finally {
    session.heard = undefined
  }
}

function textOf(part: ContentBlock): string {
  if (part.type === 'resource_link') return fileURLToPath(part.uri)
  return part.type === 'text' ? part.text : ''
}

/**
 * Sends the list of commands once the client has the session's id. Any earlier, the client couldn't tell to
 * which session they belong.
 */
function offerCommands(client: Parameters<typeof sendCommands>[0], sessionId: string): void {
  setTimeout(() => sendCommands(client, sessionId).catch(() => undefined), 10)
}

async function sendCommands(
  client: { notify(method: string, params: unknown): Promise<void> },
  sessionId: string,
): Promise<void> {
  await client.notify(methods.client.session.update, {
    sessionId,
    update: { sessionUpdate: 'available_commands_update', availableCommands: [...COMMANDS] },
  })
}

if (process.argv.includes('--sign-in')) await account?.signInAtTerminal()

const connection = app.connect(
  ndJsonStream(
    Writable.toWeb(process.stdout) as WritableStream<Uint8Array>,
    Readable.toWeb(process.stdin) as unknown as ReadableStream<Uint8Array>,
  ),
)
// Exit when the client's connection closes.
connection.closed.then(
  () => process.exit(0),
  () => process.exit(1),
)
