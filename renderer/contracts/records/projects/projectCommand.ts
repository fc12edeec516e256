import * as z from 'zod'
import { flag, lazy, nonEmpty } from '../../kit.ts'
import { AsSeenSchema } from '../asSeen.ts'
import { CloneSourceSchema } from '../../procedures/groups/forgeCommandLine.ts'
import { ProjectSchema, ProjectScriptsSchema } from './project.ts'
import { DraftSelectionSchema } from '../threads/threadConfig.ts'

/** A change to a host's project list. Its ids and paths are those of the host that executes the command. */
export const ProjectCommandSchema = lazy(() => {
  const project = { projectId: nonEmpty }
  return z.discriminatedUnion('kind', [
    z.object({
      kind: z.literal('add-existing'),
      path: nonEmpty,
      name: nonEmpty.optional(),
      workspaceId: nonEmpty.optional(),
    }),
    z.object({
      kind: z.literal('create'),
      parentPath: nonEmpty,
      name: nonEmpty,
      workspaceId: nonEmpty.optional(),
    }),
    z.object({
      kind: z.literal('clone'),
      parentPath: nonEmpty,
      name: nonEmpty,
      source: CloneSourceSchema,
      workspaceId: nonEmpty.optional(),
    }),
    z.object({ kind: z.literal('remove'), ...project, asSeen: AsSeenSchema.optional() }),
    /** Changes members of a project. A null value in `patch` removes the member. */
    z.object({
      kind: z.literal('update'),
      ...project,
      patch: z.record(nonEmpty, z.unknown()),
      /**
       * Sent with `scripts` in the patch: the scripts before the user's edit. The host needs them to keep
       * changes that another client has made since.
       */
      scriptsBefore: ProjectScriptsSchema.optional(),
    }),
    z.object({ kind: z.literal('set-draft-config'), ...project, lastDraftConfig: DraftSelectionSchema }),
    z.object({ kind: z.literal('set-workspace'), ...project, workspaceId: nonEmpty.nullable() }),
    z.object({
      kind: z.literal('reorder'),
      ...project,
      targetProjectId: nonEmpty,
      placement: z.enum(['before', 'after']),
    }),
  ])
})
export type ProjectCommand = z.infer<typeof ProjectCommandSchema>
export type ProjectCommandOf<Kind extends ProjectCommand['kind']> = Extract<ProjectCommand, { kind: Kind }>

/**
 * `created` is false if the folder was a project already. `projects` is absent if the client asked to omit
 * it.
 */
export const ProjectCommandResultSchema = lazy(() =>
  z.looseObject({
    project: ProjectSchema.optional(),
    created: flag.optional(),
    projects: z.array(ProjectSchema).optional(),
  }),
)
export type ProjectCommandResult = z.infer<typeof ProjectCommandResultSchema>

/** Whether the host records this command, so that a retry gets the recorded answer and changes nothing. */
export function isCatalogProjectCommand({ kind }: Pick<ProjectCommand, 'kind'>): boolean {
  return kind !== 'set-draft-config'
}

/** The part of a project's settings that belongs to its host. */
export const ProjectSettingsSchema = lazy(() => z.looseObject({ mcpServers: ProjectSchema.shape.mcpServers }))
export type ProjectSettings = z.infer<typeof ProjectSettingsSchema>
