import { join } from 'node:path'
import * as z from 'zod'
import {
  type ThreadTransferStep,
  ThreadTransferStepSchema,
} from '../../renderer/contracts/records/threads/threadTransfer.ts'
import { parseRequest } from '../http/readJsonBody.ts'
import { post, type Route, upload } from '../http/route.ts'
import { requireScope } from '../http/session.ts'
import type { ThreadParts } from '../threads/threadParts.ts'
import { createIncoming } from './incoming.ts'
import { createOutgoing } from './outgoing.ts'

const PieceSchema = z.object({
  offset: z.coerce.number().int().nonnegative(),
  total: z.coerce.number().int().nonnegative(),
  sha256: z.string().min(1),
})

/**
 * The routes to move threads between hosts. A client downloads the packed thread from one host and uploads it
 * to the other, because the hosts may not be able to reach each other.
 */
export function createTransferRoutes(parts: ThreadParts): Route[] {
  const { dataDir, log } = parts.host
  const outgoing = createOutgoing(parts, join(dataDir, 'transfers', 'outgoing'))
  const incoming = createIncoming(parts, join(dataDir, 'transfers', 'incoming'))
  const ready = Promise.all([outgoing.recover(), incoming.recover()]).catch((error: unknown) =>
    log('transfers', String(error)),
  )

  async function perform(step: ThreadTransferStep): Promise<object> {
    await ready
    switch (step.kind) {
      case 'describe':
        return outgoing.describe(step.threadId)
      case 'plan':
        return incoming.plan(step.projectId, step.repoIdentities)
      case 'export':
        return outgoing.export(step)
      case 'read':
        return outgoing.read(step)
      case 'commit':
        return incoming.commit(step)
      case 'abort':
        return incoming.abort(step.transferId)
      case 'release':
        return outgoing.release(step.transferId)
      default:
        return step satisfies never
    }
  }

  return [
    {
      ...post('/api/thread-transfers/command', 'session:read', '1 MB', ThreadTransferStepSchema, ({ body }) =>
        perform(body),
      ),
      operation(body, session) {
        const { kind } = body as ThreadTransferStep
        if (kind === 'describe' || kind === 'plan') return undefined
        requireScope(session, 'session:operate')
        return kind === 'read' ? undefined : kind
      },
    },
    upload(
      '/api/thread-transfers/:transferId/package',
      'session:operate',
      '8 MB',
      async ({ params, query, bytes }) => {
        await ready
        return incoming.receive(
          params.transferId,
          parseRequest(PieceSchema, Object.fromEntries(query)),
          bytes,
        )
      },
    ),
  ]
}
