import { DEFAULT_SHARED_SETTINGS } from '../../renderer/contracts/settings/sharedSettings.ts'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { AgentSession, SessionListener, SessionStart } from '../agents/agentSession.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import type { PromptReports } from '../agents/steeredMessages.ts'
import type { WaitingInput } from './followUps.ts'
import type { LaunchInput } from './launchInput.ts'
import type { RuntimeChange } from './threadFeed.ts'
import { ThreadSession } from './threadSession.ts'

type Options = ConstructorParameters<typeof ThreadSession>[0]
type Told = { type: string; state?: string; itemId?: string; payload?: { [name: string]: unknown } }

/** Creates a thread's session with a simulated agent, and records what the session reports. */
export function testSession(
  agent: Partial<AgentSession>,
  definition: Partial<AgentDefinition> = {},
  { config = {}, feed = {}, ...more }: Partial<Record<keyof Options, object | string>> = {},
  queue: { next?: () => LaunchInput | undefined; steering?: () => WaitingInput | undefined } = {},
) {
  const nothing = () => undefined
  const rows: RuntimeChange[] = []
  const events: Told[] = []
  const spent: { durationMs?: number }[] = []
  let exit = () => {}
  let listener: SessionListener | undefined
  let reports: PromptReports | undefined
  const played = {
    id: 'session',
    about: { protocolVersion: 1 },
    choices: [],
    commands: [],
    exited: new Promise<null>((resolve) => (exit = () => resolve(null))),
    configure: async () => false,
    prompt: async () => 'end_turn',
    close: async () => {},
    cancel: async () => {},
    changeGoal: async () => undefined,
    explain: async (error: unknown) => error,
    takeSpent: () => ({}),
    ...agent,
  } as AgentSession
  const { prompt } = played
  played.prompt = (blocks, given) => prompt(blocks, (reports = given))
  /** Passes waiting messages to the agent once it is free, like a live thread. */
  const waiting: LaunchInput[] = []
  function wake(): void {
    const next = session.isFree ? (waiting.shift() ?? queue.next?.()) : undefined
    if (next) session.work(next)
  }
  const wanted = { model: 'any', ...(config as object) }
  const session: ThreadSession = new ThreadSession({
    threadId: 'thread',
    definition: { kind: 'agent', label: 'Agent', ...definition },
    cwd: '/',
    config: wanted,
    userMcpServers: { names: [], withheld: [] },
    feed: {
      record: (_id: string, list: RuntimeEvent[]) => void events.push(...(list as Told[])),
      recordNow: nothing,
      ...(feed as object),
    },
    agents: { noteSession: nothing, noteSignIn: nothing },
    usage: { recordTurn: (turn: object) => void spent.push(turn) },
    activity: { noteRuns: nothing },
    settings: { read: () => DEFAULT_SHARED_SETTINGS },
    context: { transcript: () => 'What was said before', memories: () => [], takeAppContext: nothing },
    showApps: nothing,
    showRow: (change: RuntimeChange) => void rows.push(change),
    onGone: nothing,
    startAgent: async (start: SessionStart) => ((listener = start.listener), played),
    onFree: wake,
    steering: () => queue.steering?.(),
    onDropped: nothing,
    shownGoal: nothing,
    onHandedOver: nothing,
    onTurnEnded: nothing,
    onFailed: nothing,
    onSteered: nothing,
    keepFiles: async () => undefined,
    ...more,
  } as never) as ThreadSession
  return {
    session,
    agent: played,
    rows,
    events,
    spent,
    exit: () => exit(),
    send(text: string, config: object = {}) {
      waiting.push({ prompt: text, config: { ...wanted, ...config } })
      wake()
    },
    report: (update: object) => listener!.onUpdate(update as never, undefined),
    /** The agent says something in answer to its latest prompt. */
    say(text: string) {
      reports?.onAnswerBegun?.()
      listener!.onUpdate({
        sessionUpdate: 'agent_message_chunk',
        content: { type: 'text', text },
      } as never)
    },
    /** Reports a cost, as agents do at the end of their work. */
    tellCost: () =>
      listener!.onUpdate({
        sessionUpdate: 'usage_update',
        used: 1,
        size: 2,
        cost: { amount: 1, currency: 'USD' },
      } as never),
    failByItself: (message: string) => listener!.onOwnFailure!(message),
    askToRun: (id: string, withdrawn?: AbortSignal) =>
      listener!.onPermission(
        {
          sessionId: id,
          toolCall: { toolCallId: id, title: 'Run it', kind: 'execute' },
          options: [{ optionId: 'yes', name: 'Yes', kind: 'allow_once' }],
        },
        withdrawn,
      ),
    ask: (more?: object) =>
      listener!.onElicitation({ mode: 'form', message: 'Which one?', ...more } as never),
  }
}
