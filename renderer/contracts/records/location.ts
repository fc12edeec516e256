import * as z from 'zod'
import { nonEmpty } from '../kit.ts'

const remoteServerId = nonEmpty.optional()

/** Where a project lives. `remoteServerId` names the paired host whose machine holds the folder. */
export const ProjectLocationSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('posix'), path: nonEmpty, remoteServerId }),
  z.object({ kind: z.literal('windows'), path: nonEmpty, remoteServerId }),
  z.object({
    kind: z.literal('wsl'),
    distro: nonEmpty,
    linuxPath: nonEmpty,
    uncPath: nonEmpty,
    remoteServerId,
  }),
])
export type ProjectLocation = z.infer<typeof ProjectLocationSchema>

/** The path as programs on that machine use it. */
export function projectLocationPath(location: ProjectLocation): string {
  return location.kind === 'wsl' ? location.linuxPath : location.path
}
