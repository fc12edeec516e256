import { matchesSessionFilter } from '../../renderer/contracts/helpers/matchesSessionFilter.ts'
import type { ProcedurePayload, ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import type { ImportableSession } from '../../renderer/contracts/procedures/groups/sessionImport.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { AgentRegistry } from '../agents/agentRegistry.ts'
import { isSignInMissing } from '../agents/agentSession.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import { isTaskFolder } from '../agents/taskFolders.ts'
import { checkFolders } from '../files/silentFolders.ts'
import type { HostContext } from '../hostContext.ts'
import { placeIfTrusted } from '../trust/trustedPlace.ts'
import { ownSessionId, readDeletedSessions } from './deletedSessions.ts'
import { listAgentSessions } from './listAgentSessions.ts'

/** Finds the sessions that this machine's agents had outside of Quorvane. */
export type SessionFinder = {
  list(filter: ProcedurePayload<'listImportableSessions'>): Promise<ProcedureResult<'listImportableSessions'>>
  /** Finds only sessions that an agent itself lists, so that clients can't import made-up ones. */
  find(path: string): Promise<ImportableSession | undefined>
  close(): void
}

type Found = {
  sessions: ImportableSession[]
  isWhole: boolean
  /** The kinds of agents whose sessions couldn't be listed. */
  unlisted: string[]
}

/**
 * How long the agents' lists of sessions are cached. Reading them starts every agent, and the list is
 * searched again for each word that the user types.
 */
const FRESH_FOR_MS = 20_000
const MAX_ANSWERED = 200

export function createSessionFinder(host: HostContext, agents: AgentRegistry): SessionFinder {
  const closing = new AbortController()
  const ofMembers = host.store.prepare(
    "SELECT DISTINCT record ->> 'sessionId' AS id FROM usage_events WHERE kind = 'turn' AND record ->> 'member' IS NOT NULL",
  )
  let last: { found: Promise<Found>; staleAt: number } | undefined

  function look({ fresh = false }: { fresh?: boolean | undefined } = {}): Promise<Found> {
    // Reuse the last search if it is recent. If the caller wants a fresh one, only reuse a search that is
    // still running.
    if (last && Date.now() < last.staleAt && (!fresh || last.staleAt === Infinity)) return last.found
    const next = (last = { found: askAll(), staleAt: Infinity })
    return next.found.finally(() => (next.staleAt = Date.now() + FRESH_FOR_MS))
  }

  async function askAll(): Promise<Found> {
    const installed = agents.report().windows.filter(({ kind }) => agents.find(kind))
    const signedOut = installed.filter(({ authState }) => authState === 'missing').map(({ kind }) => kind)
    const ready = installed.filter(({ kind }) => !signedOut.includes(kind))
    const answers = await Promise.all(ready.flatMap(({ kind }) => agents.find(kind) ?? []).map(ask))
    // Leave out the sessions of agents to which another agent has delegated work. They belong to the thread
    // of that other agent.
    const memberIds = new Set(ofMembers.all<{ id: string }>().map(({ id }) => id))
    return {
      sessions: answers
        .flatMap(({ sessions }) => sessions)
        .filter(({ providerSessionId }) => !memberIds.has(providerSessionId))
        .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt)),
      isWhole: answers.every(({ isWhole }) => isWhole),
      unlisted: [...signedOut, ...answers.flatMap(({ unlisted }) => unlisted)],
    }
  }

  async function ask(definition: AgentDefinition): Promise<Found> {
    const { kind: agentKind } = definition
    try {
      // Looking up which projects are trusted takes time, and most agents list the sessions of all folders.
      const known = definition.listsOneFolder ? host.catalog.projects() : []
      const folders = known.map(({ location }) => locationHostPath(location))
      const projects = (await Promise.all(folders.map(placeIfTrusted))).flatMap((place) => place ?? [])
      const { sessions, isWhole } = await listAgentSessions(
        definition,
        projects,
        host.appVersion,
        closing.signal,
      )
      const offered = sessions.filter(({ cwd }) => !isTaskFolder(cwd))
      const found = await checkFolders(offered.map(({ cwd }) => cwd))
      return {
        isWhole,
        unlisted: [],
        sessions: offered.map(({ sessionId, cwd, title, updatedAt }) => {
          // The agent protocol doesn't report the file of a session, so use the session's id instead of a
          // path.
          const path = `${agentKind}/${sessionId}`
          return {
            id: path,
            path,
            agentKind,
            providerSessionId: sessionId,
            ...(cwd && { cwd }),
            cwdExists: found.get(cwd) === 'there',
            ...(title?.trim() && { title: title.trim() }),
            preview: '',
            updatedAt: updatedAt ?? '',
          }
        }),
      }
    } catch (error) {
      // Don't log the reason: an agent's last output may contain secrets.
      if (!isSignInMissing(error)) host.log('import', `${definition.label} did not list its sessions.`)
      return { sessions: [], isWhole: true, unlisted: [agentKind] }
    }
  }

  /**
   * Leaves out the sessions of threads that were created in Quorvane. Imported sessions are kept, so that the
   * list can mark them as imported.
   */
  function withoutOwn(sessions: ImportableSession[]): ImportableSession[] {
    const ownIds = new Set(host.catalog.threads().map(ownSessionId))
    const deletedIds = new Set(readDeletedSessions(host.store))
    return sessions.filter(({ providerSessionId: id }) => !ownIds.has(id) && !deletedIds.has(id))
  }

  return {
    async list({ agentKind, cwd, query, fresh }) {
      const { sessions, isWhole, unlisted } = await look({ fresh })
      const all = withoutOwn(sessions)
      const matches = all.filter((session) => matchesSessionFilter(session, { agentKind, cwd, query }))
      return {
        sessions: matches.slice(0, MAX_ANSWERED),
        facets: {
          agentKinds: [...new Set(all.map((session) => session.agentKind))],
          folders: [...new Set(all.flatMap((session) => session.cwd ?? []))],
        },
        truncated: !isWhole || matches.length > MAX_ANSWERED,
        unlisted,
      }
    },
    async find(path) {
      const among = ({ sessions }: Found) => withoutOwn(sessions).find((session) => session.path === path)
      return (last && among(await last.found)) ?? among(await look())
    },
    close: () => closing.abort(),
  }
}
