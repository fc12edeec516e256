import * as z from 'zod'
import { nonEmpty } from '../../kit.ts'

/**
 * What only one checkout has, by paths from its root: uncommitted `changes`, `worktrees` and `submodules` inside it with changes
 * of their own, other `repositories`, and `links` to repositories whose files no commit has.
 */
export const OnlyHereSchema = z.object({
  kind: z.enum(['changes', 'worktrees', 'submodules', 'repositories', 'links']),
  paths: z.array(nonEmpty),
})
export type OnlyHere = z.infer<typeof OnlyHereSchema>
