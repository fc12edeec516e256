import { rebaseChange } from '../../../../contracts/settings/rebaseChange.ts'
import type { Edit } from '../../../../frame/util/useEdit.ts'
import type { ModelRow } from './claudeModels.ts'
import type { EnvironmentRow } from './environmentRows.ts'

export type ProfileForm = {
  name: string
  configDir: string
  variables: readonly EnvironmentRow[]
  models: readonly ModelRow[]
  tiers: readonly string[]
  /** Has no field of its own: only presets change it. Empty if the profile has none. */
  defaultEffort: string
  /** Has no field here either. Presets hide the models of other services. */
  hiddenModels: readonly string[]
}

/** The parts of the form that the user has changed, each with its previous value. */
export type ProfileEdits = { [Part in keyof ProfileForm]?: Edit<ProfileForm[Part]> }

/**
 * Applies the user's edits to the profile as it is stored now, including rows that another window has added
 * or removed.
 */
export function applyEdits(edits: ProfileEdits, stored: ProfileForm): ProfileForm {
  const { name, configDir, variables, models, tiers, defaultEffort, hiddenModels } = edits
  return {
    name: name?.draft ?? stored.name,
    configDir: configDir?.draft ?? stored.configDir,
    variables: variables ? rebaseRows(variables, stored.variables, ({ key }) => key) : stored.variables,
    models: models ? rebaseRows(models, stored.models, ({ id }) => id) : stored.models,
    tiers: rebaseList(tiers, stored.tiers),
    defaultEffort: defaultEffort?.draft ?? stored.defaultEffort,
    hiddenModels: rebaseList(hiddenModels, stored.hiddenModels),
  }
}

const rebaseList = (edit: Edit<readonly string[]> | undefined, latest: readonly string[]) =>
  edit ? (rebaseChange(edit.draft, edit.opened, latest) as string[]) : latest

function rebaseRows<Row extends { rowId: string }>(
  { opened, draft }: Edit<readonly Row[]>,
  latest: readonly Row[],
  nameOf: (row: Row) => string,
): readonly Row[] {
  const known = new Set(opened.map(({ rowId }) => rowId))
  const names = new Set(draft.map((row) => nameOf(row).trim()))
  // After saving, the host returns the rows that the user has added here, but with other ids. Skip these
  // copies, or the rows would appear twice.
  const others = latest.filter((row) => known.has(row.rowId) || !names.has(nameOf(row)))
  const [mine, before, theirs] = [draft, opened, others].map((rows) =>
    rows.map((row) => ({ id: row.rowId, row })),
  )
  return (rebaseChange(mine, before, theirs) as { row: Row }[]).map(({ row }) => row)
}
