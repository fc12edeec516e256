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

/** The changed parts of a profile. By machine and profile. */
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
      })
      .partial(),
  ),
)

/** A secret that was typed is missing then, and a stored one stays as it is. */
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

/** It becomes a secret only when the profile is saved, and nobody would type its value again. */
const isStoredPlain = (row: EnvironmentRow, stored: readonly EnvironmentRow[]) =>
  stored.some(({ rowId, value, sensitive }) => rowId === row.rowId && value === row.value && !sensitive)

const rowWithoutSecret = (row: EnvironmentRow): EnvironmentRow =>
  row.sensitive ? { ...row, value: '', replacing: false } : row
