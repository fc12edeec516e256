import * as z from 'zod'
import { nonEmpty } from '../../kit.ts'

/**
 * Work that exists only in this checkout, as paths from its root: uncommitted `changes`, `worktrees` and
 * `submodules` inside it that contain such work, other `repositories`, and `links` to repositories whose
 * files are in no commit.
 */
export const OnlyHereSchema = z.object({
  kind: z.enum(['changes', 'worktrees', 'submodules', 'repositories', 'links']),
  paths: z.array(nonEmpty),
})
export type OnlyHere = z.infer<typeof OnlyHereSchema>
