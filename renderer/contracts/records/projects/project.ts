import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { ProjectLocationSchema } from './location.ts'
import { DraftSelectionSchema } from '../threads/threadConfig.ts'

export const ForgeAccountSchema = lazy(() => z.object({ host: nonEmpty, login: nonEmpty }))
export type ForgeAccount = z.infer<typeof ForgeAccountSchema>

export const ProjectActionSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    name: text.optional(),
    command: text.optional(),
  }),
)
export type ProjectAction = z.infer<typeof ProjectActionSchema>

export const ProjectScriptsSchema = lazy(() =>
  z.looseObject({
    actions: z.array(ProjectActionSchema).optional(),
    setupScript: text.optional(),
    cleanupScript: text.optional(),
    worktreeCopyPatterns: z.array(text).optional(),
  }),
)
export type ProjectScripts = z.infer<typeof ProjectScriptsSchema>

export const ProjectSearchSettingsSchema = lazy(() =>
  z.object({
    useIgnoreFiles: flag.optional(),
    exclude: z.record(text, flag).optional(),
  }),
)
export type ProjectSearchSettings = z.infer<typeof ProjectSearchSettingsSchema>

export const ProjectWorktreeLocationSchema = lazy(() =>
  z.looseObject({ mode: text, basePath: text.optional() }),
)
export type ProjectWorktreeLocation = z.infer<typeof ProjectWorktreeLocationSchema>

/** A folder on one machine, with the user's settings for it. Unset optional members are absent, not empty. */
export const ProjectSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    name: text,
    location: ProjectLocationSchema,
    workspaceId: nonEmpty.optional(),
    createdAt: text,
    disabled: flag.optional(),
    remoteServerId: nonEmpty.optional(),
    remoteId: nonEmpty.optional(),
    icon: text.optional(),
    lastDraftConfig: DraftSelectionSchema.optional(),
    scripts: ProjectScriptsSchema.optional(),
    mcpServers: z.array(z.looseObject({ id: nonEmpty, name: text })).optional(),
    pluginOverrides: z.record(nonEmpty, flag).optional(),
    searchSettings: ProjectSearchSettingsSchema.optional(),
    worktreeLocation: ProjectWorktreeLocationSchema.optional(),
    worktreeBaseBranch: text.optional(),
    pinnedBranches: z.array(text).optional(),
    ghAccount: ForgeAccountSchema.optional(),
  }),
)
export type Project = z.infer<typeof ProjectSchema>

export const WorkspaceSchema = lazy(() =>
  z.looseObject({
    id: nonEmpty,
    name: text,
    createdAt: text.optional(),
    icon: text.optional(),
  }),
)
export type Workspace = z.infer<typeof WorkspaceSchema>

/** The project for work outside any folder. Its id is part of stored data, so it never changes. */
export const HOME_PROJECT_ID = '__embervale_home__'

/**
 * Whether this is a home project, which holds work outside any folder: that of this machine or of a paired
 * host, or the placeholder for a machine without projects.
 */
export function isHomeProjectId(projectId: string | null | undefined): boolean {
  if (!projectId) return false
  return (
    projectId === HOME_PROJECT_ID ||
    projectId.startsWith('__machine__:') ||
    projectId.endsWith(`:project:${HOME_PROJECT_ID}`)
  )
}

export function isHomeProject(project: Pick<Project, 'id'>): boolean {
  return isHomeProjectId(project.id)
}
