import * as z from 'zod'
import { flag, lazy, text } from '../../../../contracts/kit.ts'
import { createTypedForm } from '../../../../state/persistence/createTypedForm.ts'
import type { EnvironmentRow } from './environmentRows.ts'
import type { ProfileEdits } from './profileEdits.ts'

const RowSchema = lazy(() =>
  z.object({
    rowId: text,
    key: text,
    value: text,
    sensitive: flag,
    storedAs: text.optional(),
    replacing: flag,
  }),
)

const ModelSchema = lazy(() =>
  z.object({ rowId: text, id: text, label: text, efforts: z.array(text).readonly().optional() }),
)

const editOf = <Value>(value: z.ZodType<Value>) => z.object({ opened: value, draft: value })

/** The unsaved changes of a profile, keyed by machine and profile. */
export const typedClaudeProfile = createTypedForm<ProfileEdits>(
  'claude-profile',
  lazy(() =>
    z
      .object({
        name: editOf(text),
        configDir: editOf(text),
        variables: editOf(z.array(RowSchema)),
        models: editOf(z.array(ModelSchema)),
        tiers: editOf(z.array(text).readonly()),
        defaultEffort: editOf(text),
        hiddenModels: editOf(z.array(text).readonly()),
      })
      .partial(),
  ),
)

/**
 * Removes secrets from unsaved edits, because the edits are kept without encryption. After the edits are
 * restored, the user has to type a new secret again. Secrets on the host aren't affected.
 */
export const withoutSecrets = ({ variables, ...edits }: ProfileEdits): ProfileEdits => ({
  ...edits,
  ...(variables && {
    variables: {
      ...variables,
      draft: variables.draft.map((row) =>
        isStoredPlain(row, variables.opened) ? row : rowWithoutSecret(row),
      ),
    },
  }),
})

/**
 * Whether the row still has the value that the host stores as plain text. Such a value is kept even if the
 * user has just marked the row as sensitive, because the host has no secret copy of it yet.
 */
const isStoredPlain = (row: EnvironmentRow, stored: readonly EnvironmentRow[]) =>
  stored.some(({ rowId, value, sensitive }) => rowId === row.rowId && value === row.value && !sensitive)

const rowWithoutSecret = (row: EnvironmentRow): EnvironmentRow =>
  row.sensitive ? { ...row, value: '', replacing: false } : row
