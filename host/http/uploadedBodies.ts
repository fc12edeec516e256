import { rmSync } from 'node:fs'
import { readFile, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import * as z from 'zod'
import { PieceSchema, storeAttachmentPiece, uploadedFile } from '../files/attachments.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError } from './hostError.ts'
import { tooLarge } from './readBody.ts'
import { upload } from './route.ts'
import type { Session } from './session.ts'

/**
 * Takes the bodies of long requests in pieces. On a line that keeps breaking, a long pasted text would never
 * arrive in one. The request itself then only names the upload.
 */
export type UploadedBodies = ReturnType<typeof createUploadedBodies>

export function createUploadedBodies(dataDir: string) {
  const folder = join(dataDir, 'request-bodies')
  // Clients upload a body again if the host no longer has it.
  rmSync(folder, { recursive: true, force: true })
  const fileOf = ({ id }: Session) => ({ threadId: id, name: 'body.json' })
  const place = (session: Session, id: string) => {
    if (!z.uuid().safeParse(id).success) throw missing()
    return uploadedFile(folder, fileOf(session), id)
  }

  const module: HostModule = {
    capabilities: { uploadedBodies: { versions: [1] } },
    routes: [
      upload('/api/request-body', 'session:operate', '8 MB', ({ query, bytes, session }) => {
        const piece = PieceSchema.safeParse(Object.fromEntries(query)).data
        if (!piece) throw new HostError(400, 'invalid_request', "This isn't part of a request.")
        return storeAttachmentPiece(folder, fileOf(session), piece, bytes)
      }),
    ],
  }

  return {
    module,
    async read(session: Session, id: string, maxBytes: number): Promise<string> {
      const path = place(session, id)
      const size = await stat(path).then(
        (file) => file.size,
        () => undefined,
      )
      if (size === undefined) throw missing()
      if (size > maxBytes) throw tooLarge()
      return readFile(path, 'utf8')
    },
    forget: (session: Session, id: string): Promise<void> =>
      rm(dirname(place(session, id)), { recursive: true, force: true }),
  }
}

const missing = () =>
  new HostError(409, 'body_missing', "The host doesn't have all of this request. Send it again.")
