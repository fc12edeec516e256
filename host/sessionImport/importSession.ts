/*
 * Turns an earlier session of an agent into a thread by resuming it once, collecting the updates
 * that the agent replays, and storing them as the thread's events. The slow steps, which are
 * finding the session, checking its folder and running the agent, come before the commit, so a
 * failure in them leaves no thread behind. The check for duplicates runs both before these steps
 * and inside the commit.
 */
import { makeThreadTitle } from '../../renderer/contracts/helpers/makeThreadTitle.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ThreadCommandOf } from '../../renderer/contracts/records/threads/threadCommand.ts'
import { startAgentSession } from '../agents/agentSession.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import { plainTitle } from '../agents/plainTitle.ts'
import { configWithChoices, type SessionChoice } from '../agents/sessionOptions.ts'
import { checkFolder } from '../files/silentFolders.ts'
import type { HostContext } from '../hostContext.ts'
import type { Commit } from '../http/commandReceipts.ts'
import { HostError } from '../http/hostError.ts'
import { fitEvents } from '../threads/fitEvents.ts'
import { newThread } from '../threads/newThread.ts'
import type { ThreadParts } from '../threads/threadParts.ts'
import { type Place, trustedPlace } from '../trust/trustedPlace.ts'
import { type Replayed, replayToEvents } from './replayToEvents.ts'

/**
 * The two minutes count from the start of the replay, because `AbortSignal.timeout` starts its
 * clock when it is created.
 */
const LOAD_LIMIT_MS = 120_000
/** OpenCode's title for a session until a model has named it, which never happens for some. */
const UNNAMED = /^New session - \d{4}-\d\d-\d\dT/

/** Creates a thread from an agent's earlier session. The next message continues that session. */
export async function importSession(
  { host, agents, histories, sessionFinder }: ThreadParts,
  command: ThreadCommandOf<'import-session'>,
  commit: Commit,
): Promise<void> {
  const { threadId, projectId, agentKind, providerSessionId, path, model = '' } = command
  // Checked first, so that no agent is started for an import that can't succeed.
  const project = requireRoom(host, command)
  const session = await sessionFinder.find(path)
  // The path alone isn't enough: the session found there must also have the agent and the id that
  // the command names. If nothing is found, the first comparison already differs, which gives the
  // same 404.
  if (session?.agentKind !== agentKind || session.providerSessionId !== providerSessionId) {
    throw new HostError(404, 'session_not_found', 'The agent no longer has this session.')
  }
  // If the session's folder is unknown or gone, the agent is started in the project's folder
  // instead. Some agents can't resume there, which `replay` reports.
  const isThere = session.cwd && (await checkFolder(session.cwd)) === 'there'
  const cwd = await trustedPlace(isThere ? session.cwd! : locationHostPath(project.location))
  const { replayed, choices } = await replay(
    agents.require(agentKind),
    providerSessionId,
    cwd,
    host.appVersion,
  )
  const events = fitEvents(threadId, replayToEvents(threadId, replayed))

  // The callback has no `await`, so no other import can run between its check and the saving of
  // the thread.
  commit(() => {
    // Check again, because another window may have imported the same session since the first check.
    requireRoom(host, command)
    // The path stored in `importedFrom` is what `requireRoom` compares to recognize a session that
    // was imported before.
    const now = new Date().toISOString()
    // The imported session keeps its own settings, which may differ from those for a new one. The message
    // field must show the permissions that really apply.
    const config = configWithChoices({ model, importedFrom: { path, importedAt: now } }, choices)
    // Set after the session's choices are applied, so that a model named in the command wins. An
    // empty one leaves the config as it is.
    if (model) config.model = model
    const listed = command.title || session.title || providerSessionId
    // A placeholder title gives way to one made from the first prompt. If that comes out empty, as
    // it may without a text prompt, the placeholder stays. Other titles are kept as listed.
    const title = (UNNAMED.test(listed) && plainTitle(makeThreadTitle(firstPrompt(events)))) || listed
    host.catalog.saveThread({
      ...newThread({ id: threadId, projectId, title, agentKind, config }, {}),
      isTitleChosen: true,
      sessionRef: { providerSessionId, discoveredAt: now, ...(session.cwd && { folder: session.cwd }) },
    })
    histories.apply(threadId, events)
  })
}

function firstPrompt(events: readonly RuntimeEvent[]): string {
  // Only the first part of the first user message counts. If that part is an image, for example,
  // the result is empty, even if text follows.
  const first = events.find((event) => event.type === 'item.started' && event.itemType === 'user_message')
  const text = valueAtPath(first, ['payload', 'content', 0, 'text'])
  return typeof text === 'string' ? text : ''
}

function requireRoom(
  { catalog }: HostContext,
  { threadId, projectId, path }: ThreadCommandOf<'import-session'>,
): Project {
  if (catalog.thread(threadId))
    throw new HostError(409, 'thread_already_exists', 'This thread already exists.')
  // Looks through the threads of all projects, so a session can't be imported into a second
  // project either.
  if (catalog.threads().some(({ config }) => config.importedFrom?.path === path)) {
    throw new HostError(409, 'session_already_imported', 'This session has been imported already.')
  }
  const project = catalog.project(projectId)
  if (project) return project
  throw new HostError(404, 'project_not_found', 'This project no longer exists.')
}

/**
 * Opens the session only to hear its history. No prompt is sent, and the agent is closed again
 * before the result is returned.
 */
async function replay(
  definition: AgentDefinition,
  sessionId: string,
  cwd: Place,
  appVersion: string,
): Promise<{ replayed: Replayed[]; choices: readonly SessionChoice[] }> {
  const replayed: Replayed[] = []
  const nothing = () => undefined
  const refusal = (reason: string) =>
    new HostError(502, 'session_not_loaded', `${definition.label} could not open this session. ${reason}`)
  const session = await startAgentSession({
    definition,
    cwd,
    resume: sessionId,
    mcpServers: [],
    runsNoCommands: true,
    appVersion,
    signal: AbortSignal.timeout(LOAD_LIMIT_MS),
    listener: {
      onReplay: (update, subSessionId) => replayed.push({ update, subSessionId }),
      onUpdate: nothing,
      onOptionsChanged: nothing,
      onCommandOutput: nothing,
      // Nobody answers questions during an import, so requests are cancelled at once instead of
      // leaving the agent waiting.
      onPermission: () => Promise.resolve({ outcome: { outcome: 'cancelled' } }),
      onElicitation: () => Promise.resolve({ action: 'cancel' }),
    },
  }).catch((error: unknown) => {
    throw refusal(error instanceof Error ? error.message : String(error))
  })
  // Closed before the check below, so that the agent also ends when the import is refused.
  await session.close()
  // The agent may start without taking up the old session. What it sent then isn't the history
  // that was asked for, so nothing is imported.
  if (!session.isResumed) throw refusal('It may need the folder in which the session was started.')
  return { replayed, choices: session.choices }
}
