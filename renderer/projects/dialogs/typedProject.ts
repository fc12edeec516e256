import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../contracts/kit.ts'
import { CloneSourceSchema } from '../../contracts/procedures/groups/forgeCommandLine.ts'
import { createTypedForm } from '../../state/persistence/createTypedForm.ts'

export const typedNewProject = createTypedForm('new-project', text)

export const typedClone = createTypedForm(
  'clone',
  lazy(() => z.object({ address: text, name: text.optional() })),
)

/** The clone for which the dialog waits. */
export const runningClone = createTypedForm(
  'running-clone',
  lazy(() =>
    z.object({
      commandId: nonEmpty,
      parentDir: text,
      name: text,
      source: CloneSourceSchema,
      connectionKey: nonEmpty.optional(),
    }),
  ),
)
export type RunningClone = NonNullable<ReturnType<typeof runningClone.read>>

/** Unsaved input for the location of a new project. Each dialog has its own. */
export const typedDestination = createTypedForm(
  'project-destination',
  lazy(() => z.object({ runtimeKey: text, picked: text })),
)

const MODES = ['folder', 'create', 'clone'] as const

/** Unsaved input for a new project in the phone layout, stored separately for each host. */
export const typedHostProject = createTypedForm(
  'host-project',
  lazy(() =>
    z.object({
      mode: z.enum(MODES),
      entries: z.partialRecord(z.enum(MODES), z.object({ folder: text, text })),
    }),
  ),
)

/** Unsaved input for a new project on the settings page of a host, stored separately for each host. */
export const typedHostProjectFields = createTypedForm(
  'host-project-fields',
  lazy(() =>
    z.object({
      mode: z.enum(MODES),
      fields: z.object({
        folder: text,
        createParent: text,
        name: text,
        cloneParent: text,
        address: text,
      }),
    }),
  ),
)

/** Removes credentials from an address. Clone addresses may contain a token in place of the user name. */
export const withoutCredentials = (address: string): string =>
  address.replace(/^(\s*https?:\/\/)[^/]*@/i, '$1')
