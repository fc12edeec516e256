/*
 * Issues tickets for images and serves the images themselves. A client first posts a path with its
 * session, and gets a ticket only if `findImage` accepts that path. The image request then either
 * brings a fitting ticket, which replaces the session, or is checked against the session again.
 * Both routes go through `findImage`, so a file that has vanished or isn't an image is refused
 * even with a ticket.
 */
import { realpath } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import * as z from 'zod'
import { nonEmpty } from '../../renderer/contracts/kit.ts'
import { IMAGE_TICKET_LIFETIME_MS } from '../../renderer/contracts/wire/names.ts'
import { cardAnswer } from '../content/scaleImage.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { get, post, type Route } from '../http/route.ts'
import type { Session } from '../http/session.ts'
import { createTickets } from '../http/tickets.ts'
import { isAttachment } from './attachments.ts'
import { fileAnswer } from './fileAnswer.ts'
import { expandHomeBelowRoot } from './hostPath.ts'
import { isForeignNetworkPath, requireKnownFolder } from './knownFolders.ts'
import { mediaType } from './mediaTypes.ts'

/** Serves images that conversations mention by their path on this machine. */
export function createImageRoutes(host: HostContext): Route[] {
  /** Image elements can't send a token, so their URL has a short-lived ticket for a single image. */
  const tickets = createTickets<string>({ lifetimeMs: IMAGE_TICKET_LIFETIME_MS, once: false })
  // The ticket holds the path as the client wrote it, so the image request must repeat the same
  // spelling. Another path to the same file doesn't fit.
  const ticketFits = (query: URLSearchParams) => {
    const path = tickets.redeem(query.get('ticket'))
    return path !== undefined && path === query.get('path')
  }

  /**
   * Finds an image. Every client may see attachments and images in projects, but only clients that may open
   * any folder see images elsewhere.
   */
  async function findImage(named: string, session: Session | undefined): Promise<string> {
    const path = expandHomeBelowRoot(named)
    if (!isAbsolute(path)) throw new HostError(400, 'invalid_path', 'An image needs a full path.')
    // A foreign network path is never looked up, as that alone could make Windows sign in to the
    // other machine. It gets the same answer as a missing file.
    const place = isForeignNetworkPath(host, path) ? undefined : await realpath(path).catch(() => undefined)
    if (place === undefined) throw notFound('This image no longer exists.')
    // Checks the type of the real path, so a link named `a.png` that leads to `notes.txt` is
    // refused.
    if (!mediaType(place)?.startsWith('image/')) {
      throw new HostError(415, 'unsupported_media_type', 'This file is not an image.')
    }
    // Attachments are tested first because `requireKnownFolder` treats the host's data folder as
    // private. Without a session, a ticket has already stood in for this check.
    if (session && !(await isAttachment(host.dataDir, place))) await requireKnownFolder(host, session, place)
    return place
  }

  return [
    post(
      '/api/files/image-ticket',
      'session:read',
      '8 KB',
      z.object({ path: nonEmpty }),
      async ({ body, session }) => {
        await findImage(body.path, session)
        return { ticket: tickets.issue(body.path) }
      },
    ),
    {
      ...get('/api/files/image', 'session:read', async ({ query, session, request }) => {
        const place = await findImage(query.get('path') ?? '', ticketFits(query) ? undefined : session)
        // Can't be undefined, since `findImage` throws for files without an image type.
        const type = mediaType(place)!
        return (await cardAnswer(query, place, type)) ?? fileAnswer(place, type, request.headers.range)
      }),
      admits: ticketFits,
    },
  ]
}
