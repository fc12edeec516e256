import { lstat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { type ProjectLocation, locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Store } from '../store/openStore.ts'
import { findRepository } from './repository.ts'

/** `created_at` is the start of the turn, and `cutAt` the time at which the agent was killed during it. */
type Turn = { thread_id: string; created_at: string; cutAt?: number | undefined }

/** A tool call of an agent that works in the checkout. */
type Call = {
  id: string
  parent: string | null
  isOwn: 0 | 1
  mayWrite: 0 | 1
  startedAt: number
  endedAt: number
  /** The files that an edit names, as JSON. Null for other calls, which may change any file. */
  names: string | null
}

/**
 * The host learns of a call slightly after its start, and some file systems store times in whole seconds. Some
 * projects also have a program that formats each file after an edit.
 */
const LAG_MS = 1000

/**
 * Returns which of the files that have changed during a turn may have been changed by others than its agent.
 * A file is the agent's if its last change happened during an edit that names it, or during another of the
 * agent's calls. If other threads' agents were making calls in the same checkout at that moment, only this agent
 * may have edited the file. Deleted files also count as the agent's, because a revert only brings them back.
 */
export async function findUncertainFiles(
  store: Store,
  folder: string,
  { thread_id: threadId, created_at: createdAt, cutAt = Infinity }: Turn,
  changed: readonly { path: string }[],
): Promise<string[]> {
  const since = Date.parse(createdAt)
  const found = callsSince(store, { threadId, since, threadIds: await threadsAtWork(store, folder, since) })
  const reportsCalls = found.some(({ isOwn }) => isOwn) || hasReportedCalls(store, threadId)
  // Leave out the calls that start sub-agents. These report their own calls, and change nothing in between.
  const parents = new Set(found.map(({ parent }) => parent))
  const calls = found.filter(({ id, mayWrite }) => mayWrite && !parents.has(id))
  const isByAgent = (path: string, at: number) => {
    const running = calls.filter(({ isOwn, startedAt, endedAt, names }) => {
      const hasBegun = at >= startedAt - (isOwn && LAG_MS)
      return hasBegun && at <= endedAt + (isOwn && names ? LAG_MS : 0) && (!names || isNamed(names, path))
    })
    const edits = running.filter(({ names }) => names)
    if (edits.length > 0) return edits.every(({ isOwn }) => isOwn)
    if (running.every(({ isOwn }) => isOwn)) return running.length > 0
    const edited = calls.filter(({ names }) => names && isNamed(names, path))
    const isOwnFile = edited.length > 0 && edited.every(({ isOwn }) => isOwn)
    return isOwnFile && running.some(({ isOwn }) => isOwn)
  }
  const uncertain: string[] = []
  for (const { path } of changed) {
    const file = await lstat(join(folder, path)).catch(() => undefined)
    if (!file) continue
    // A file that was moved keeps the time of its contents. If its folder was moved, only the folder has a new
    // time.
    let at = file.mtimeMs < since ? file.ctimeMs : file.mtimeMs
    for (let place = dirname(path); at < since && place !== '.'; place = dirname(place))
      at = (await lstat(join(folder, place)).catch(() => file)).ctimeMs
    if (file.ctimeMs > cutAt || (reportsCalls && !isByAgent(path, at))) uncertain.push(path)
  }
  return uncertain
}

/** Whether an edit names the file. Compares the ends of paths, because agents may resolve links in them. */
const isNamed = (names: string, path: string) =>
  (JSON.parse(names) as string[]).some((name) => `/${name.replaceAll('\\', '/')}`.endsWith(`/${path}`))

/**
 * Returns the threads whose agents have made calls in the same checkout since the given time. They may belong to
 * another project, because a project can be a part of its repository.
 */
async function threadsAtWork(store: Store, folder: string, since: number): Promise<string[]> {
  const threads = store
    .prepare(
      `SELECT threads.id, threads.record ->> 'worktreePath' AS worktree, projects.record -> 'location' AS location
       FROM threads JOIN projects ON projects.id = project_id
       WHERE threads.id IN (SELECT thread_id FROM call_ends WHERE ended_at >= ?)`,
    )
    .all<{ id: string; worktree: string | null; location: string }>(since)
  const rootOf = async (place: string) => (await findRepository(place))?.root
  const root = await rootOf(folder)
  const found: string[] = []
  for (const { id, worktree, location } of threads) {
    const place = worktree ?? locationHostPath(JSON.parse(location) as ProjectLocation)
    if (place === folder || (await rootOf(place)) === root) found.push(id)
  }
  return found
}

/**
 * Returns the calls of these threads that ended after the given time, or are still running. An agent can't write
 * during a call that waits for the user's permission or answer. `parent` is missing for OpenCode, whose
 * sub-agents only report some of their calls.
 */
const callsSince = (
  store: Store,
  { threadId, since, threadIds }: { threadId: string; since: number; threadIds: readonly string[] },
) =>
  store
    .prepare(
      `SELECT call.id, call.thread_id = ? AS isOwn, started_at AS startedAt, call_ends.ended_at AS endedAt,
         iif(threads.record ->> 'agentKind' IN ('opencode', 'kilo'), NULL, parent_item_id) AS parent,
         payload ->> 'isUnanswered' IS NOT 1
           AND (payload ->> 'isSubAgent' IS 1
             OR coalesce(payload ->> 'kind', '') NOT IN ('read', 'search', 'fetch', 'think'))
           AND NOT (type = 'tool_call' AND EXISTS (SELECT 1 FROM items question
             WHERE question.thread_id = call.thread_id AND question.type = 'question_answer'
               AND question.started_at BETWEEN call.started_at AND call_ends.ended_at)) AS mayWrite,
         iif(type = 'file_change' AND payload ->> 'changeKind' IS NOT 'move', (
           SELECT nullif(json_group_array(atom), '[]') FROM json_tree(payload) part
           WHERE part.key = 'path' AND part.type = 'text'), NULL) AS names
       FROM threads
       JOIN call_ends ON call_ends.thread_id = threads.id
       JOIN items call ON call.key = item
       WHERE threads.id IN (SELECT value FROM json_each(?)) AND call_ends.ended_at >= ?
         AND (call_ends.ended_at < 9e999 OR threads.record ->> 'activeTurnStartedAt' IS NOT NULL)`,
    )
    .all<Call>(threadId, JSON.stringify(threadIds), since)

/** Whether the agent has ever reported a call, in any thread. Some agents never do. */
const hasReportedCalls = (store: Store, threadId: string) =>
  store
    .prepare(
      `SELECT 1 FROM call_ends WHERE thread_id IN (SELECT id FROM threads
         WHERE record ->> 'agentKind' = (SELECT record ->> 'agentKind' FROM threads WHERE id = ?)) LIMIT 1`,
    )
    .get(threadId) !== undefined
