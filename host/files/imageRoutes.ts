import { realpath } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import * as z from 'zod'
import { nonEmpty } from '../../renderer/contracts/kit.ts'
import { locationHostPath } from '../../renderer/contracts/records/location.ts'
import { IMAGE_TICKET_LIFETIME_MS } from '../../renderer/contracts/wire/names.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { get, post, type Route } from '../http/route.ts'
import { requireScope, type Session } from '../http/session.ts'
import { createTickets } from '../http/tickets.ts'
import { attachmentsFolder } from './attachments.ts'
import { fileAnswer } from './fileAnswer.ts'
import { mediaType } from './mediaTypes.ts'
import { isInside } from './projectPath.ts'

/** Images that conversations mention by their paths on this machine. */
export function createImageRoutes({ catalog, dataDir }: HostContext): Route[] {
  /** Page elements can't send a token, so they name a ticket that is good for one image and a moment. */
  const tickets = createTickets<string>({ lifetimeMs: IMAGE_TICKET_LIFETIME_MS, once: false })
  const ticketFits = (query: URLSearchParams) => {
    const path = tickets.redeem(query.get('ticket'))
    return path !== undefined && path === query.get('path')
  }

  /** Images of projects are there for everyone who may read; others only for those who may open any folder. */
  async function findImage(path: string, session: Session | undefined): Promise<string> {
    if (!isAbsolute(path)) throw new HostError(400, 'invalid_path', 'An image is named by its full path.')
    const place = await realpath(path).catch(() => undefined)
    if (place === undefined) throw notFound('This image no longer exists.')
    if (!mediaType(place)?.startsWith('image/')) {
      throw new HostError(415, 'unsupported_media_type', 'This file is not an image.')
    }
    if (session && !(await isKnown(place))) requireScope(session, 'projects:manage')
    return place
  }

  async function isKnown(place: string): Promise<boolean> {
    const folders = [
      attachmentsFolder(dataDir),
      ...catalog.projects().map(({ location }) => locationHostPath(location)),
      ...catalog.threads().flatMap(({ worktreePath }) => worktreePath ?? []),
    ]
    for (const folder of new Set(folders)) {
      const real = await realpath(folder).catch(() => undefined)
      if (real !== undefined && isInside(real, place)) return true
    }
    return false
  }

  return [
    post(
      '/api/files/image-ticket',
      'session:read',
      z.object({ path: nonEmpty }),
      async ({ body, session }) => {
        await findImage(body.path, session)
        return { ticket: tickets.issue(body.path) }
      },
    ),
    {
      ...get('/api/files/image', 'session:read', async ({ query, session, request }) => {
        const place = await findImage(query.get('path') ?? '', ticketFits(query) ? undefined : session)
        return fileAnswer(place, mediaType(place)!, request.headers.range)
      }),
      admits: ticketFits,
    },
  ]
}
