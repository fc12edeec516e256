/*
 * Issues tickets for single files and serves each file to whoever presents its ticket. `findFile`
 * checks what the session may open and resolves the path, then the ticket route stores the result
 * in `sources`, which the four routes share. Renewing and serving go through `find`, which drops
 * expired tickets first. Tickets are held in memory only, so none outlives the process.
 */
import { basename } from 'node:path'
import { realpath, stat } from 'node:fs/promises'
import * as z from 'zod'
import { nonEmpty } from '../../renderer/contracts/kit.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import {
  MediaSourceRequestSchema,
  type MediaSourceRequest,
  type MediaTicket,
} from '../../renderer/contracts/records/hosts/mediaTicket.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { get, post, type Route } from '../http/route.ts'
import { newSecret } from '../http/secrets.ts'
import { requireScope, type Session } from '../http/session.ts'
import { isAttachment } from './attachments.ts'
import { fileAnswer } from './fileAnswer.ts'
import { requireAbsolute } from './hostPath.ts'
import { isForeignNetworkPath, refusePrivateFiles, requireKnownFolder } from './knownFolders.ts'
import { mediaType } from './mediaTypes.ts'
import { resolveProjectPath } from './projectPath.ts'

/** How long a ticket for a file is valid. Clients renew it while the player is open. */
const LIFETIME_MS = 10 * 60_000
const MAX_SOURCES = 10_000

/**
 * `place` and `contentType` are settled when the ticket is issued. Later requests carry only the
 * ticket, so they can't choose another file or type.
 */
type Source = {
  place: string
  contentType: string
  isDownload: boolean
  expiresAt: number
  sessionId: string
}

/**
 * Serves media and other files to page elements, which can't send a token. A ticket gives access to one file
 * until it is released or expires.
 */
export function createMediaRoutes(host: HostContext): Route[] {
  const sources = new Map<string, Source>()
  const TicketSchema = z.object({ ticket: nonEmpty })

  function find(ticket: string | null): Source {
    // Expired tickets are removed here and not by a timer. A `Map` allows deleting entries while
    // it is iterated. `<=` ends a ticket at the exact millisecond of `expiresAt`.
    for (const [other, { expiresAt }] of sources) if (expiresAt <= Date.now()) sources.delete(other)
    const source = ticket === null ? undefined : sources.get(ticket)
    // The session is looked up on each use, so a ticket stops working once its session is gone,
    // even if its time isn't up. Unknown, expired and released tickets all get the same answer.
    if (source && host.sessions.exists(source.sessionId)) return source
    throw notFound('This preview has ended. Open the file again.')
  }

  return [
    post(
      '/api/files/media-ticket',
      'session:read',
      '8 KB',
      MediaSourceRequestSchema,
      async ({ body, session }) => {
        // This has to come first, because it throws if the session may not open the file.
        const place = await findFile(host, body, session)
        const isDownload = body.disposition === 'attachment'
        // Downloads get a generic type, so files of any kind can be downloaded. Only viewing can
        // fail with 415.
        const contentType = isDownload ? 'application/octet-stream' : mediaType(place)
        if (contentType === undefined) {
          throw new HostError(415, 'unsupported_media_type', 'There is no preview for this kind of file.')
        }
        const found = await stat(place).catch(() => undefined)
        // Folders and missing files get the same answer. The message repeats the path as the
        // client sent it, not the resolved one.
        if (!found?.isFile()) throw notFound(`"${body.path}" doesn't exist.`)
        const ticket = newSecret()
        const expiresAt = Date.now() + LIFETIME_MS
        // A `Map` iterates in insertion order, so the first key is the ticket issued earliest.
        // With 10,000 entries held, one goes and one comes, and the size stays at 10,000. Renewing
        // a ticket doesn't move it back in this order.
        if (sources.size >= MAX_SOURCES) sources.delete(sources.keys().next().value!)
        sources.set(ticket, { place, contentType, isDownload, expiresAt, sessionId: session.id })
        const answer: MediaTicket = { ticket, expiresAt: new Date(expiresAt).toISOString(), contentType }
        return { ...answer, sizeBytes: found.size }
      },
    ),
    post('/api/files/media-renew', 'session:read', '8 KB', TicketSchema, ({ body: { ticket } }) => {
      const source = find(ticket)
      // Changes the stored object in place, so no second `set` is needed. The time counts from
      // now: a ticket renewed after 9 minutes ends 19 minutes after it was issued. An expired one
      // can't be revived, because `find` has already thrown.
      source.expiresAt = Date.now() + LIFETIME_MS
      return { ticket, expiresAt: new Date(source.expiresAt).toISOString() }
    }),
    post('/api/files/media-release', 'session:read', '8 KB', TicketSchema, ({ body }) => {
      // Deleting an unknown ticket does nothing, so releasing twice is no error.
      sources.delete(body.ticket)
    }),
    get('/api/files/media', 'ticket', async ({ query, request }) => {
      const { place, contentType, isDownload } = find(query.get('ticket'))
      const answer = await fileAnswer(place, contentType, request.headers.range)
      // `encodeURIComponent` leaves apostrophes as they are, but they delimit the parts of
      // `filename*`. "it's.mp4" becomes "it%27s.mp4".
      const name = encodeURIComponent(basename(place)).replaceAll("'", '%27')
      // Clients ask for `attachment` when the user downloads a file instead of viewing it.
      const disposition = isDownload ? 'attachment' : 'inline'
      answer.headers['content-disposition'] = `${disposition}; filename*=UTF-8''${name}`
      return answer
    }),
  ]
}

async function findFile(
  host: HostContext,
  { access, projectLocation, path }: MediaSourceRequest,
  session: Session,
): Promise<string> {
  if (access === 'project') {
    await requireKnownFolder(host, session, locationHostPath(projectLocation))
    await refusePrivateFiles(host, session, { projectLocation, path })
    return resolveProjectPath(projectLocation, path)
  }
  // Checked before `realpath`, which would already access the path.
  if (isForeignNetworkPath(host, path)) requireScope(session, 'projects:manage')
  // If the path can't be resolved, it is kept as given, and the caller's `stat` reports a missing
  // file. An error from `requireAbsolute` isn't caught here, because it is thrown before
  // `realpath` returns a promise.
  const place = await realpath(requireAbsolute(path)).catch(() => path)
  // Attachments need no further scope; other files outside of project access do. The resolved path
  // is tested, so a link is judged by its target.
  if (!(await isAttachment(host.dataDir, place))) requireScope(session, 'projects:manage')
  return place
}
