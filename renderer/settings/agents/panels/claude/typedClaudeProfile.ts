import * as z from 'zod'
import { flag, lazy, text } from '../../../../contracts/kit.ts'
import { createTypedForm } from '../../../../state/persistence/createTypedForm.ts'
import type { EnvironmentRow } from './environmentRows.ts'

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

/** The changed parts of a profile. By machine and profile. */
export const typedClaudeProfile = createTypedForm(
  'claude-profile',
  lazy(() =>
    z
      .object({
        name: text,
        configDir: text,
        variables: z.array(RowSchema),
        models: z.array(
          z.object({ rowId: text, id: text, label: text, efforts: z.array(text).readonly().optional() }),
        ),
        tiers: z.array(text).readonly(),
      })
      .partial(),
  ),
)

/** A secret that was typed is missing then, and a stored one stays as it is. */
export const rowWithoutSecret = (row: EnvironmentRow): EnvironmentRow =>
  row.sensitive || row.storedAs !== undefined ? { ...row, value: '', replacing: false } : row
