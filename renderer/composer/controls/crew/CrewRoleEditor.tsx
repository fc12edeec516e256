/*
 * Edits one helper role in place: its name, template, brief, edit permission, parallel runs and
 * fallback agents. Each control sends a patch with the changed fields through onRoleChange, and
 * the new role comes back in the props. Only the text fields hold local state, so that text which
 * isn't stored, or is stored differently, stays visible while the user types. Names are checked
 * against the other roles of the crew.
 */
import { FieldError } from '@heroui/react/field-error'
import { Input } from '@heroui/react/input'
import { Label } from '@heroui/react/label'
import { TextField } from '@heroui/react/textfield'
import { LayoutTemplate, Plus, Trash2, X } from 'lucide-react'
import { useState } from 'react'
import { FieldPicker } from '../../../agents/controls/FieldPicker.tsx'
import { ModelMenu } from '../../../agents/menu/ModelMenu.tsx'
import type { CrewRole } from '../../../contracts/records/threads/threadConfig.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { t } from '../../../frame/text/t.ts'
import type { CrewRosterModel } from '../../types.ts'
import { findRoleByLabel, MAX_CREW_ROLE_FALLBACKS } from './crewEdits.ts'

type Props = { model: CrewRosterModel; role: CrewRole; onRoleChange: (patch: Partial<CrewRole>) => void }

export function CrewRoleEditor({ onRemoveRole, ...props }: Props & { onRemoveRole: () => void }) {
  const { model, role, onRoleChange } = props
  const { isDisabled } = model
  // Leaves out the edited role, as its name would otherwise clash with itself.
  const others = model.binding.roles.filter(({ id }) => id !== role.id)
  // Hides templates whose id or name another role uses. If 'tester' is the id of another role,
  // that template is missing here, but the template with the edited role's own id stays, so the
  // picker can show it as selected.
  const templates = model.roleTemplates.filter(
    ({ id, label }) => !others.some((other) => other.id === id) && !findRoleByLabel(others, label),
  )

  /**
   * Returns an error if the name of a helper's role is empty or not unique. With such a name, the helper
   * would be dropped from the crew while the user is still typing.
   */
  function faultOfName(label: string): string | undefined {
    // Spaces alone don't count as a name.
    if (!label.trim()) return t('A role needs a name.')
    return findRoleByLabel(others, label) && t('Another role has this name.')
  }

  function handleTemplate(chosen: string): void {
    const template = templates.find(({ id }) => id === chosen)
    // The two undefined values come first, so that a template without a brief or `noEdits` clears
    // those of the old role instead of leaving them. The patch also carries the template's `id`,
    // so the role's id changes with it.
    if (template) onRoleChange({ brief: undefined, noEdits: undefined, ...template })
  }

  // The remove button is missing for the last role, so a crew can't be emptied here. Switching off
  // 'No edits' stores undefined instead of false, and a role without `parallel` shows as 1. The
  // picker works with strings, so the count is converted both ways.
  return (
    <div className="flex flex-col gap-2 px-2 pb-2">
      <div className="flex items-start gap-1">
        <RoleField
          label={t('Role name')}
          value={role.label}
          maxLength={24}
          faultOf={faultOfName}
          keepsFaults={model.isCheckedLater === true}
          onChange={(label) => onRoleChange({ label })}
        />
        <div className="mt-5.5 flex shrink-0">
          <FieldPicker
            iconOnly
            buttonVariant="ghost"
            className="icon-button"
            icon={<LayoutTemplate />}
            placeholder={t('Role template')}
            tooltip={t('Role template')}
            value={templates.find(({ id }) => id === role.id)?.id}
            options={templates.map(({ id, label, brief }) => ({ id, label, hint: brief }))}
            isDisabled={isDisabled}
            onChange={handleTemplate}
          />
          {others.length > 0 && (
            <IconButton
              label={t('Remove {member}', { member: role.label })}
              className="hover:bg-danger-soft hover:text-danger"
              isDisabled={isDisabled}
              onPress={onRemoveRole}
            >
              <Trash2 />
            </IconButton>
          )}
        </div>
      </div>
      <RoleField
        label={t('Brief')}
        value={role.brief ?? ''}
        maxLength={160}
        onChange={(brief) => onRoleChange({ brief })}
      />
      <div className="flex items-center gap-2 text-xs">
        <SwitchLabel
          isSelected={role.noEdits === true}
          isDisabled={isDisabled}
          onChange={(isOn) => onRoleChange({ noEdits: isOn || undefined })}
        >
          {t('No edits')}
        </SwitchLabel>
        <span aria-hidden className="ml-auto text-muted">
          {t('Parallel runs')}
        </span>
        <FieldPicker
          placeholder={t('Parallel runs')}
          value={String(role.parallel ?? 1)}
          options={['1', '2', '3', '4']}
          isDisabled={isDisabled}
          onChange={(count) => onRoleChange({ parallel: Number(count) })}
        />
      </div>
      {model.showFallbacks && <Fallbacks {...props} />}
    </div>
  )
}

type FieldProps = {
  label: string
  value: string
  maxLength: number
  faultOf?: (text: string) => string | undefined
  /** Whether invalid text is stored, too. The crew can't be saved until that is fixed. */
  keepsFaults?: boolean
  /**
   * Called on each change of the text that may be stored, not when the field loses the focus.
   */
  onChange: (text: string) => void
}

/**
 * A text field for a helper agent. Shows the typed text until the field loses the focus, because the stored
 * value may differ: it is trimmed, and invalid text is only stored with `keepsFaults`.
 */
function RoleField({ label, value, maxLength, faultOf, keepsFaults, onChange }: FieldProps) {
  // Undefined means that the stored value is shown. An empty string is typed text, which is why
  // `??` is used and not `||`: a cleared field stays empty instead of jumping back to the old
  // value.
  const [typed, setTyped] = useState<string>()
  const fault = faultOf?.(typed ?? value)
  function handleChange(text: string): void {
    setTyped(text)
    // Without `keepsFaults`, the last valid text stays stored. If the user clears 'Tester', the
    // field is empty and shows the error, and 'Tester' returns on blur. A field without `faultOf`
    // stores every change.
    if (keepsFaults || !faultOf?.(text)) onChange(text)
  }
  return (
    <TextField
      fullWidth
      autoComplete="off"
      validationBehavior="aria"
      className="min-w-0"
      value={typed ?? value}
      maxLength={maxLength}
      isInvalid={fault !== undefined}
      onChange={handleChange}
      onBlur={() => setTyped(undefined)}
    >
      <Label className="text-xs font-normal text-muted">{label}</Label>
      <Input />
      <FieldError>{fault}</FieldError>
    </TextField>
  )
}

function Fallbacks({ model, role, onRoleChange }: Props) {
  const { providers, selectionFor } = model.helperOptions
  const { fallbacks = [] } = role
  // The first provider that neither the role nor one of its fallbacks uses. With providers A, B
  // and C, a role on A and a fallback on B, this is C. Once C is added too, there is none left.
  const unused = providers.find(
    ({ kind }) => ![role.selection, ...fallbacks].some(({ agentKind }) => agentKind === kind),
  )
  // The selection that the add button would append, based on the provider's first model. If there
  // is none, the button is disabled.
  const next = unused && selectionFor(unused.kind, unused.capabilities.models[0]?.id ?? '')
  // Each change sends a whole new list. `with`, `toSpliced` and the spread copy the array, so the
  // role in the props isn't modified. The add button disappears when the list reaches
  // `MAX_CREW_ROLE_FALLBACKS`.
  return (
    <div role="group" aria-label={t('Fallbacks')} className="flex flex-col items-start gap-1">
      <span className="text-xs text-muted">{t("Fallbacks if the role's agent can't start")}</span>
      {fallbacks.map((fallback, index) => (
        <div key={index} className="flex w-full gap-1 [&_.quorvane-composer-model-control]:shrink">
          <ModelMenu
            triggerAppearance="field"
            menuLabel={t('Fallback {number}', { number: index + 1 })}
            providers={providers}
            currentAgentKind={fallback.agentKind}
            currentModel={fallback.model}
            onChange={(pick) => {
              // A pick that yields no selection is dropped, and the fallback stays as it was.
              const selection = selectionFor(pick.agentKind, pick.model, pick.selectionIntent)
              if (selection) onRoleChange({ fallbacks: fallbacks.with(index, selection) })
            }}
          />
          <IconButton
            label={t('Remove fallback {number}', { number: index + 1 })}
            onPress={() => onRoleChange({ fallbacks: fallbacks.toSpliced(index, 1) })}
          >
            <X />
          </IconButton>
        </div>
      ))}
      {fallbacks.length < MAX_CREW_ROLE_FALLBACKS && (
        <Button
          size="sm"
          variant="ghost"
          isDisabled={model.isDisabled || !next}
          onPress={() => next && onRoleChange({ fallbacks: [...fallbacks, next] })}
        >
          <Plus />
          {t('Add a fallback')}
        </Button>
      )}
    </div>
  )
}
