import * as z from 'zod'
import { lazy, text } from '../../contracts/kit.ts'
import { createTypedForm } from '../../state/persistence/createTypedForm.ts'

export const typedNewProject = createTypedForm('new-project', text)

export const typedClone = createTypedForm(
  'clone',
  lazy(() => z.object({ address: text, name: text.optional() })),
)

/** Where the new project goes, by dialog. */
export const typedDestination = createTypedForm(
  'project-destination',
  lazy(() => z.object({ runtimeKey: text, picked: text })),
)

const MODES = ['folder', 'create', 'clone'] as const

/** A project that a phone adds to a host, by host. */
export const typedHostProject = createTypedForm(
  'host-project',
  lazy(() =>
    z.object({
      mode: z.enum(MODES),
      entries: z.partialRecord(z.enum(MODES), z.object({ folder: text, text })),
    }),
  ),
)

/** The same on the page of a host. */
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

/** Addresses for programs hold a token where the name of a user stands. */
export const withoutCredentials = (address: string): string =>
  address.replace(/^(\s*https?:\/\/)[^/]*@/i, '$1')
