/*
 * Edits a Claude profile: its name, folder, environment variables, models and effort levels. The
 * form is the stored profile with the user's edits laid over it, and every control changes it
 * through `change`, which records an edit for one part. Both versions are serialized by
 * `entriesOf` to decide whether there is something to save and which host calls are needed. After
 * a successful call, `settle` removes the saved edits, so those parts follow the host again. The
 * row components hold no form data and report changes upward by row ID.
 */
import { Dropdown } from '@heroui/react/dropdown'
import { Lock, LockOpen, Plus, Trash2 } from 'lucide-react'
import { type CSSProperties, useState } from 'react'
import { MultiChoiceFieldPicker } from '../../../../agents/controls/MultiChoiceFieldPicker.tsx'
import { effortLabel } from '../../../../agents/modelLabels.ts'
import { useHostAgentStatusLists } from '../../../../agents/statuses/hostAgentStatuses.ts'
import { isSameData } from '../../../../contracts/helpers/isSameData.ts'
import { type AgentProfile, agentProfileKind } from '../../../../contracts/records/agents/agentProfile.ts'
import type { ClaudeProfileConfig } from '../../../../contracts/records/agents/agentProfileConfig.ts'
import { SECRET_MASK } from '../../../../contracts/settings/agentSecrets.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { FormError } from '../../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { DropdownRoot } from '../../../../frame/controls/menu/DropdownRoot.tsx'
import { TextArea } from '../../../../frame/controls/TextArea.tsx'
import { TextField } from '../../../../frame/controls/TextField.tsx'
import { msg, t } from '../../../../frame/text/t.ts'
import { SettingsRow } from '../../../../frame/controls/SettingsForm.tsx'
import { useAgentHostAdapter, useHostHiddenModels } from '../../host/agentHostContext.tsx'
import { SaveButton, saveProfile } from '../../profiles/ProfileGate.tsx'
import { profileName } from '../../profiles/profileNames.ts'
import {
  FIELD_PAIR_CLASS,
  MONO_FIELD_CLASS,
  PanelForm,
  PanelSection,
  PlainInput,
} from '../../shared/panelParts.tsx'
import { usePendingAction } from '../../shared/usePendingAction.ts'
import {
  type ClaudeProfilePreset,
  type ModelRow,
  CLAUDE_EFFORT_TIERS,
  CLAUDE_FALLBACK_MODEL_IDS,
  CLAUDE_PROFILE_PRESETS,
  findModelFault,
  modelChoicesFrom,
  modelRowsFrom,
} from './claudeModels.ts'
import {
  type EnvironmentRow,
  environmentPayloadFromRows,
  environmentRowsFromProfile,
  findEnvironmentFault,
  looksSensitiveVariableName,
  mergePresetEnvironmentRows,
  newEnvironmentRow,
} from './environmentRows.ts'
import { applyEdits, type ProfileEdits, type ProfileForm } from './profileEdits.ts'
import { typedClaudeProfile, withoutSecrets } from './typedClaudeProfile.ts'

export function ClaudeProfileEditor({
  instance,
  config,
}: {
  instance: AgentProfile
  config: ClaudeProfileConfig
}) {
  const host = useAgentHostAdapter()
  // These lists are needed when a preset is applied, to find the models that this profile reports.
  const { windows, wsl } = useHostAgentStatusLists(host.connectionKey)
  const kind = agentProfileKind(instance)
  // Rebuilt on each render, so it follows changes on the host. Missing efforts mean all tiers, and
  // an empty `defaultEffort` means that none is chosen.
  const stored: ProfileForm = {
    name: profileName(instance),
    configDir: config.configDir,
    variables: environmentRowsFromProfile(instance.environment),
    models: modelRowsFrom(config),
    tiers: config.efforts ?? CLAUDE_EFFORT_TIERS,
    defaultEffort: config.defaultEffort ?? '',
    hiddenModels: useHostHiddenModels()[kind] ?? [],
  }
  // The key under which the user's unsaved changes are kept. The form shows the host's values for everything
  // else, because another window may change the profile.
  const formPlace = `${host.connectionKey ?? ''} ${instance.id}`
  // Restores unsaved edits from an earlier visit. The initializer runs only on mount, so showing
  // another profile requires a new mount.
  const [edits, setEdits] = useState<ProfileEdits>(() => typedClaudeProfile.read(formPlace) ?? {})
  const form = applyEdits(edits, stored)
  const { name, configDir, variables, models, tiers, defaultEffort, hiddenModels } = form
  const [entered, before] = [entriesOf(form), entriesOf(stored)]
  // Compares the serialized forms, not the edits, so a newly added blank row doesn't count as a
  // change.
  const isEdited = JSON.stringify(entered) !== JSON.stringify(before)
  // The edits pass through `withoutSecrets` before they are kept outside this component. Undefined
  // is passed when nothing differs from the stored profile.
  typedClaudeProfile.useKept(formPlace, isEdited ? withoutSecrets(edits) : undefined)
  const [isSubmitted, setSubmitted] = useState(false)
  const [saving, run] = usePendingAction()
  const fault = findEnvironmentFault(variables)
  const modelFault = findModelFault(models)
  // Covers what disables the Save button. Faults in the rows don't disable it, because pressing it
  // is what reveals their messages.
  const canSave = host.isOnline && name.trim() !== '' && configDir.trim() !== ''

  function change<Part extends keyof ProfileForm>(
    part: Part,
    next: (now: ProfileForm[Part]) => ProfileForm[Part],
  ) {
    // Uses the updater form of `setEdits` so that several calls in one event build on each other,
    // as in `applyPreset`.
    setEdits((now) => {
      const draft = next(applyEdits(now, stored)[part])
      // `opened` records the stored value at the time of this edit, next to the user's draft. If
      // the draft is back at the stored value, `onlyEdits` drops the entry: typing "Work2" and
      // then restoring "Work" leaves no edit for the name.
      return onlyEdits({ ...now, [part]: { opened: stored[part], draft } }, stored)
    })
  }

  /**
   * Drops the edits of the given parts of the form after they were saved. Keeps what the user has changed
   * since pressing Save.
   */
  const settle = (...parts: string[]) =>
    setEdits((now) =>
      Object.fromEntries(
        Object.entries(now).filter(
          ([part, edit]) => !parts.includes(part) || edit !== edits[part as keyof ProfileForm],
        ),
      ),
    )

  // Saves in up to three steps: variables, hidden models, then name and configuration. A rejected
  // call stops the later ones and leaves their edits in place. This function sees the values of
  // the render in which Save was pressed, so typing during the save doesn't alter what is sent.
  async function save() {
    // Compares the serialized entries, so a change of nothing but empty rows sends no variables.
    if (entered.variables !== before.variables) {
      const environment = environmentPayloadFromRows(variables)
      await host.setProfileEnvironment({ instanceId: instance.id, environment })
      // The variables are saved, so they no longer count as edited. If the rest can't be saved, the user's
      // next attempt must not send them again: it would use the old names of renamed secrets.
      settle('variables')
    }
    // The entry is keyed by the profile's kind, the same key that `stored` reads the hidden models
    // from.
    if (entered.hiddenModels !== before.hiddenModels) await host.setHiddenModels({ [kind]: hiddenModels })
    // Only changed parts are included. The configuration goes as a whole if any of its fields
    // changed, and an empty `defaultEffort` is left out of it.
    await saveProfile(host, instance, {
      ...(entered.name !== before.name && { displayName: entered.name }),
      ...(entered.config !== before.config && {
        config: {
          configDir: configDir.trim(),
          ...modelChoicesFrom(models, tiers),
          ...(defaultEffort && { defaultEffort }),
        },
      }),
    })
    // Settles every part, but `settle` compares each edit object with the one from the render that
    // started the save. `change` creates a new object for the part it touches, so a name typed
    // while saving stays as an unsaved edit.
    settle(...Object.keys(form))
  }

  // Row faults are shown only after an attempt to save. From then on they are recomputed on each
  // render, so a message disappears once its fault is fixed. The save runs under the pending
  // action, which drives the button's busy state.
  function handleSubmit() {
    const isFaulty = Boolean(fault ?? modelFault)
    setSubmitted(isFaulty)
    return canSave && !isFaulty && run('save', save)
  }

  // Fills the form without saving, so the user can still review or discard the result. Variables
  // are merged with the existing rows, while models, effort levels and hidden models are replaced.
  function applyPreset(preset: ClaudeProfilePreset) {
    // If no status of this profile is listed yet, the fallback IDs stand in for the reported
    // models.
    const reported = [...windows, ...wsl].find((status) => status.kind === kind)?.capabilities.models
    // Hides the models that the preset doesn't list, but never `auto`. With reported models
    // `auto`, `a` and `b` and a preset that lists `b`, only `a` is hidden. A preset without models
    // hides everything except `auto`.
    const hidden = (reported?.map(({ id }) => id) ?? CLAUDE_FALLBACK_MODEL_IDS).filter(
      (id) => id !== 'auto' && !preset.models?.some((model) => model.id === id),
    )
    change('variables', (rows) => mergePresetEnvironmentRows(preset, rows, instance.environment))
    change('models', () => modelRowsFrom(preset))
    change('tiers', () => preset.efforts ?? CLAUDE_EFFORT_TIERS)
    change('defaultEffort', () => preset.defaultEffort ?? '')
    change('hiddenModels', () => hidden)
  }

  return (
    <PanelForm
      className="space-y-6"
      isEdited={isEdited}
      onDiscard={() => typedClaudeProfile.forget(formPlace)}
      onSubmit={handleSubmit}
    >
      <PanelSection
        title={t('Profile')}
        description={t('Claude keeps the sign-in and sessions of this profile in its configuration folder.')}
        actions={<SaveButton isDisabled={!canSave} isPending={saving !== undefined} />}
      >
        <div className={FIELD_PAIR_CLASS}>
          <TextField label={t('Name')} value={name} onChange={(text) => change('name', () => text)} />
          <TextField
            label={t('Configuration folder')}
            className={MONO_FIELD_CLASS}
            value={configDir}
            onChange={(text) => change('configDir', () => text)}
          />
        </div>
      </PanelSection>
      <PanelSection
        title={t('Environment variables')}
        description={
          variables.length === 0
            ? t('None yet.')
            : t('Secret values stay on the host and are never shown again.')
        }
        actions={
          <>
            {CLAUDE_PROFILE_PRESETS.length > 0 && <ClaudeProfilePresetMenu onApply={applyPreset} />}
            <Button
              variant="ghost"
              onPress={() => change('variables', (rows) => [...rows, newEnvironmentRow()])}
            >
              <Plus aria-hidden />
              {t('Add variable')}
            </Button>
          </>
        }
      >
        {variables.map((row) => (
          <EnvironmentLine
            key={row.rowId}
            row={row}
            {...rowEdits((edit) => change('variables', edit), row)}
          />
        ))}
        <FormError text={isSubmitted && fault ? t(FAULTS[fault]) : undefined} />
      </PanelSection>
      <PanelSection
        title={t('Models')}
        description={
          models.length === 0 ? t("Only Claude's own models.") : t("Listed before Claude's own models.")
        }
        actions={
          <Button
            variant="ghost"
            onPress={() =>
              change('models', (rows) => [...rows, { rowId: crypto.randomUUID(), id: '', label: '' }])
            }
          >
            <Plus aria-hidden />
            {t('Add model')}
          </Button>
        }
      >
        {models.map((row) => (
          <ModelLine
            key={row.rowId}
            row={row}
            tiers={CLAUDE_EFFORT_TIERS.filter((tier) => tiers.includes(tier))}
            {...rowEdits((edit) => change('models', edit), row)}
          />
        ))}
        <FormError text={isSubmitted && modelFault ? t(FAULTS[modelFault]) : undefined} />
      </PanelSection>
      <SettingsRow
        title={t('Effort levels')}
        description={t('The levels available in threads with this profile.')}
      >
        <EffortTierPicker
          label={t('Effort levels')}
          tiers={CLAUDE_EFFORT_TIERS}
          selected={tiers}
          onChange={(chosen) => change('tiers', () => chosen)}
        />
      </SettingsRow>
    </PanelForm>
  )
}

/**
 * The keys must match the results of `findEnvironmentFault` and `findModelFault`, which index this
 * object. The texts are translated with `t` when they are shown.
 */
const FAULTS = {
  name: msg('Each variable needs a name made of letters, digits and underscores.'),
  duplicate: msg('Two variables have the same name.'),
  model: msg('Each model needs an ID.'),
  twin: msg('Two models have the same ID.'),
}

/**
 * Drops edits that match the stored profile, so that these parts of the form show later changes by other
 * windows.
 */
const onlyEdits = (edits: ProfileEdits, stored: ProfileForm): ProfileEdits =>
  Object.fromEntries(
    Object.entries(edits).filter(
      ([part, { draft }]) => !isSameData(draft, stored[part as keyof ProfileForm]),
    ),
  )

/** Serializes the form for comparison. Ignores empty rows and the order of the effort levels. */
function entriesOf(form: ProfileForm) {
  const { name, configDir, variables, models, tiers, defaultEffort, hiddenModels } = form
  // Filtering the full list puts the levels in a fixed order, whatever order the user picked them
  // in.
  const enabled = CLAUDE_EFFORT_TIERS.filter((tier) => tiers.includes(tier))
  // A row with a value but no name is kept, so it counts as an edit. `storedAs` is part of the
  // entry, which tells a stored secret apart from a new row with the same name.
  const variableEntries = variables
    .filter(({ key, value }) => key.trim() || value)
    .map(({ key, value, sensitive, storedAs }) => [key.trim(), value, sensitive, storedAs])
  // A model that inherits its levels has undefined `efforts`, which serializes as null. One with
  // no levels serializes as an empty list, so the two stay distinct. Levels that the profile has
  // turned off are ignored.
  const modelEntries = models
    .filter(({ id, label }) => id.trim() || label.trim())
    .map(({ id, label, efforts }) => [
      id.trim(),
      label.trim(),
      efforts && enabled.filter((tier) => efforts.includes(tier)),
    ])
  // The values are strings, so `save` can compare them with `!==`. They are grouped by what is
  // sent together: folder, levels, models and default effort share `config`. Hidden models are
  // sorted in a copy because their order has no meaning here.
  return {
    name: name.trim(),
    variables: JSON.stringify(variableEntries),
    config: JSON.stringify([configDir.trim(), enabled, modelEntries, defaultEffort]),
    hiddenModels: JSON.stringify(hiddenModels.toSorted()),
  }
}

/**
 * The callbacks that a row component gets. `onChange` takes only the fields that differ.
 */
type RowEdits<Row> = { onChange: (change: Partial<Row>) => void; onRemove: () => void }

/**
 * Binds the two callbacks to one row by its ID rather than its index, so they still reach the
 * right row after others were added or removed. `Row` lets variables and models share this code.
 */
function rowEdits<Row extends { rowId: string }>(
  update: (edit: (rows: readonly Row[]) => readonly Row[]) => void,
  { rowId }: Row,
): RowEdits<Row> {
  return {
    // If the row is already gone, the map matches nothing and the change has no effect.
    onChange: (change) =>
      update((rows) => rows.map((row) => (row.rowId === rowId ? { ...row, ...change } : row))),
    onRemove: () => update((rows) => rows.filter((row) => row.rowId !== rowId)),
  }
}

/**
 * A text area has no password type, so this style hides the characters of a secret with several
 * lines.
 */
const HIDDEN_TEXT = { WebkitTextSecurity: 'disc' } as CSSProperties

/**
 * Edits one variable. While the row has neither a value nor a stored secret, typing a name also
 * sets whether it is secret, judged by that name. Once there is something to protect, only the
 * lock button changes that. A value with a line break is edited in a text area, any other in a
 * single-line field.
 */
function EnvironmentLine({ row, onChange, onRemove }: RowEdits<EnvironmentRow> & { row: EnvironmentRow }) {
  const { key, value, sensitive, storedAs, replacing } = row
  // Pasting several lines swaps the input for a text area, which is a new element, so focus would
  // be lost. This flag makes the text area take the focus, while rows that already had several
  // lines when opened don't grab it.
  const [isPasted, setPasted] = useState(false)
  // Whether the host stores a secret value for this row. The user can mark the row as not secret and then as
  // secret again without losing that value.
  const isSealed = sensitive && storedAs !== undefined
  // The mask is only a placeholder for display and never becomes the value. Focusing the field
  // sets `replacing`, which reveals the row's own `value` for typing. Leaving it with no value
  // clears `replacing`, and the mask returns.
  const isMasked = isSealed && !replacing
  const name = key.trim() || t(msg('the variable', 'in place of its name, as in “Remove {name}”'))
  return (
    <div className="flex flex-wrap items-center gap-2">
      <PlainInput
        aria-label={t('Variable name')}
        placeholder="NAME"
        className="flex-1 basis-52 font-mono"
        value={key}
        onChange={({ target }) =>
          onChange({
            key: target.value,
            ...(!value && !storedAs && { sensitive: looksSensitiveVariableName(target.value) }),
          })
        }
      />
      <div className="flex min-w-0 flex-1 basis-72 items-center gap-1">
        {value.includes('\n') ? (
          <TextArea
            aria-label={t('Value of {name}', { name })}
            rows={3}
            autoFocus={isPasted}
            spellCheck={false}
            className="me-1 min-w-0 flex-1 font-mono"
            style={sensitive ? HIDDEN_TEXT : undefined}
            value={value}
            onChange={({ target }) => onChange({ value: target.value })}
          />
        ) : (
          <PlainInput
            aria-label={t('Value of {name}', { name })}
            type={sensitive ? 'password' : 'text'}
            placeholder={t('Value')}
            className="me-1 flex-1 font-mono"
            value={isMasked ? SECRET_MASK : value}
            onFocus={() => isMasked && onChange({ replacing: true })}
            onBlur={() => isSealed && !value && onChange({ replacing: false })}
            onChange={({ target }) => onChange({ value: target.value })}
            onPaste={(event) => {
              // Handle the paste here, because a single-line field would join the lines of a key or
              // certificate.
              const pasted = event.clipboardData.getData('text/plain').replaceAll('\r\n', '\n').trim()
              // A paste without an inner line break is left to the browser. The text was trimmed
              // first, so a token copied with a trailing line break still counts as a single line.
              if (!pasted.includes('\n')) return
              // Without this, the browser would also insert its own version of the text.
              event.preventDefault()
              // The pasted text replaces the selection. With the value "abcd" and "bc" selected,
              // the result is "a", the pasted lines, then "d". If the field reports no selection,
              // the whole value is replaced.
              const { selectionStart, selectionEnd } = event.currentTarget
              setPasted(true)
              onChange({
                value: `${value.slice(0, selectionStart ?? 0)}${pasted}${value.slice(selectionEnd ?? value.length)}`,
              })
            }}
          />
        )}
        <IconButton
          label={sensitive ? t('Store {name} as plain text', { name }) : t('Keep {name} secret', { name })}
          onPress={() => onChange({ sensitive: !sensitive })}
        >
          {sensitive ? <Lock /> : <LockOpen />}
        </IconButton>
        <IconButton label={t('Remove {name}', { name })} onPress={onRemove}>
          <Trash2 />
        </IconButton>
      </div>
    </div>
  )
}

/**
 * Edits one model. `tiers` holds the levels enabled for the profile, so a model can't be given a
 * level that the profile lacks.
 */
function ModelLine({
  row,
  tiers,
  onChange,
  onRemove,
}: RowEdits<ModelRow> & { row: ModelRow; tiers: readonly string[] }) {
  // The name in the labels of the controls falls back from the menu name to the ID, then to a
  // generic phrase for a new row.
  const name =
    row.label.trim() || row.id.trim() || t(msg('the model', 'in place of its name, as in “Remove {name}”'))
  return (
    <div className="flex flex-wrap items-center gap-2">
      <PlainInput
        aria-label={t('Model ID')}
        placeholder="glm-5.3[1m]"
        className="flex-1 basis-32 font-mono"
        value={row.id}
        onChange={({ target }) => onChange({ id: target.value })}
      />
      <PlainInput
        aria-label={t('Name in menus')}
        placeholder={t('Name in menus')}
        className="flex-1 basis-32"
        value={row.label}
        onChange={({ target }) => onChange({ label: target.value })}
      />
      <EffortTierPicker
        label={t('Effort levels for {name}', { name })}
        tiers={tiers}
        selected={row.efforts}
        onChange={(efforts) => onChange({ efforts })}
        onInherit={() => onChange({ efforts: undefined })}
      />
      <IconButton label={t('Remove {name}', { name })} onPress={onRemove}>
        <Trash2 />
      </IconButton>
    </div>
  )
}

/**
 * Stands among the effort levels as an option ID, so it must differ from every level. It is
 * filtered out before `onChange` is called.
 */
const INHERIT = '__inherit__'

type PickerProps = {
  label: string
  tiers: readonly string[]
  /** The enabled effort levels. Undefined for a model that inherits those of the profile. */
  selected: readonly string[] | undefined
  onChange: (tiers: string[]) => void
  /**
   * Leaving this out removes the inherit option, as for the profile's own picker, which has
   * nothing to inherit from.
   */
  onInherit?: () => void
}

function EffortTierPicker({ label, tiers, selected, onChange, onInherit }: PickerProps) {
  const inherit = { id: INHERIT, label: t("The profile's levels") }
  // Keeps the order of `tiers` and drops selected levels that are no longer offered, so the
  // summary names only available ones.
  const chosen = tiers.filter((tier) => selected?.includes(tier))
  // An empty string here means that no level is chosen, and the summary then reads "None".
  const own = chosen.length === tiers.length ? t('All levels') : chosen.map(effortLabel).join(', ')
  // Inheriting and choosing levels exclude each other, and the latest choice wins. While a model
  // inherits, the value is the inherit ID alone, so adding "high" reports both IDs and `onChange`
  // gets just "high". If the model has its own levels and the inherit option is added, `onInherit`
  // is called instead.
  return (
    <div className="w-52">
      <MultiChoiceFieldPicker
        aria-label={label}
        className="w-full"
        options={[...(onInherit ? [inherit] : []), ...tiers.map((id) => ({ id, label: effortLabel(id) }))]}
        value={selected ?? [INHERIT]}
        summary={selected ? own || t('None') : inherit.label}
        onChange={(ids) =>
          selected && ids.includes(INHERIT) ? onInherit?.() : onChange(ids.filter((id) => id !== INHERIT))
        }
      />
    </div>
  )
}

/**
 * Lists the presets and passes the chosen one on. It knows nothing about the form, so merging and
 * replacing stay in `applyPreset`.
 */
function ClaudeProfilePresetMenu({ onApply }: { onApply: (preset: ClaudeProfilePreset) => void }) {
  return (
    <DropdownRoot>
      <Button variant="ghost">{t('Presets')}</Button>
      <Dropdown.Popover placement="bottom end">
        <Dropdown.Menu>
          {CLAUDE_PROFILE_PRESETS.map((preset) => (
            <Dropdown.Item key={preset.id} id={preset.id} onAction={() => onApply(preset)}>
              {t(preset.label)}
            </Dropdown.Item>
          ))}
        </Dropdown.Menu>
      </Dropdown.Popover>
    </DropdownRoot>
  )
}
