/*
 * Renders the top row of a crew's list, which acts on the crew as a whole instead of on one
 * helper. The row has two modes: a title with buttons, or a text field for the name of a new crew.
 * State stays in `model`: each action builds a binding or a crew with the functions in
 * `crewEdits.ts` and hands it to a callback, and the new values come back as props. Actions that
 * swap the whole set of roles also call `onReplaced`, so that the parent can drop what it
 * remembers about a single role.
 */
import { Input } from '@heroui/react/input'
import { Check, LayoutTemplate, Lock, LockOpen, RotateCcw, Save, Settings2 } from 'lucide-react'
import { type KeyboardEvent, useRef, useState } from 'react'
import { isComposing } from '../../../frame/util/isComposing.ts'
import { FieldPicker } from '../../../agents/controls/FieldPicker.tsx'
import { crewBindingFromSavedCrew } from '../../../contracts/records/agents/crewBinding.ts'
import type { Crew } from '../../../contracts/records/threads/threadConfig.ts'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import type { CrewRosterModel } from '../../types.ts'
import {
  crewBindingChanged,
  crewRolesFromPreset,
  isValidCrewName,
  makeCrew,
  MAX_CREW_NAME_LENGTH,
} from './crewEdits.ts'
import { CREW_PRESETS } from './crewTemplates.ts'
import { crewPolicyLabel } from './crewTexts.ts'

type Props = {
  model: CrewRosterModel
  onClose?: (() => void) | undefined
  /**
   * Runs after a revert or a preset, but not after a policy change or a save, because those keep
   * the roles.
   */
  onReplaced: () => void
}

/**
 * Shared by the two pickers that work as menus of actions. They run something once and hold no
 * choice, so `value` stays undefined.
 */
const ICON_MENU = {
  iconOnly: true,
  value: undefined,
  buttonVariant: 'ghost',
  className: 'icon-button',
} as const

/**
 * `savedCrew` decides which actions are offered: with it, revert and the save menu; without it,
 * presets and saving under a first name.
 */
export function CrewRosterHeader({ model, onClose, onReplaced }: Props) {
  const { binding, lead, savedCrew, defaultHelper, isDisabled, onBindingChange } = model
  // Undefined shows the title and buttons. A string opens the name field and is the text it starts
  // with.
  const [proposedName, setProposedName] = useState<string>()
  // Takes the focus when the control that had it is disabled or unmounted. `tabIndex={-1}` on the
  // element allows that from code while keeping it out of the Tab order.
  const header = useRef<HTMLDivElement>(null)
  const isCrewOnly = binding.policy === 'crew-only'
  // Also true while disabled, so the revert and save controls need only this one flag. A different
  // name or order of roles doesn't count as a change.
  const isUnchanged = isDisabled || !crewBindingChanged(binding, lead, savedCrew)

  // Closes the list first, then opens the settings. A handler in the model takes precedence over
  // the default `crews` section.
  function handleEditInSettings(): void {
    onClose?.()
    if (model.onEditInSettings) model.onEditInSettings()
    else usePanelStore.getState().openSettingsSection('crews')
  }

  function handleRevert(crew: Crew): void {
    // Use the lead agent of the saved crew only if that is possible: a running thread can't switch to another
    // agent.
    const takesLead = model.isDraft || crew.lead.agentKind === lead.agentKind
    // In a running thread whose lead is agent `a`, a saved lead of agent `b` is passed as
    // undefined, so only the binding is reverted. If both are agent `a`, or the thread is a draft,
    // the saved lead comes along with its model and settings.
    onBindingChange(crewBindingFromSavedCrew(crew), takesLead ? crew.lead : undefined)
    onReplaced()
    // The revert button is disabled as soon as the crew matches its saved version, and would then
    // lose the keyboard focus.
    header.current?.focus()
  }

  function handleSave(saved: Crew, choice: string): void {
    // Saves nothing yet: it only opens the name field, and `handleNamed` does the rest. Any other
    // choice overwrites the saved crew.
    if (choice === 'save-as-new') return setProposedName(t('{name} copy', { name: saved.name }))
    // Reusing the id makes this a replacement instead of a second crew. The name also comes from
    // the saved crew, not from the binding.
    const crew = makeCrew(saved.name, binding, lead, saved.id)
    model.onSaveToCrew(crew, crewBindingFromSavedCrew(crew))
  }

  function handlePreset(id: string): void {
    const preset = CREW_PRESETS.find((one) => one.id === id)
    // Without a default helper there is no agent to give to the new roles, so nothing changes.
    if (!preset || !defaultHelper) return
    // Replaces only the policy and the roles and keeps the binding's other fields. The preset
    // `parallel`, for example, gives a single builder role with `parallel: 3`, not three roles. No
    // separate reader is passed, so read-only roles use `defaultHelper` too.
    onBindingChange({
      ...binding,
      policy: preset.policy,
      roles: crewRolesFromPreset(preset, model.roleTemplates, defaultHelper),
    })
    onReplaced()
  }

  function handleNamed(name: string | undefined): void {
    // The name field is about to be unmounted, so move the focus to the header.
    header.current?.focus()
    // Closes the field both after saving and after cancelling, so it has to come before the early
    // return.
    setProposedName(undefined)
    if (name === undefined) return
    // Without an id, `makeCrew` generates a new one, so an existing crew with the same name isn't
    // replaced. It also trims the name.
    const crew = makeCrew(name, binding, lead)
    model.onSaveAsNewCrew(crew, crewBindingFromSavedCrew(crew))
  }

  return (
    <div
      ref={header}
      tabIndex={-1}
      className="flex min-h-10 shrink-0 items-center gap-0.5 pr-2 pl-3 outline-none"
    >
      {proposedName === undefined ? (
        <>
          <h2 className="min-w-0 flex-1 truncate font-semibold">{binding.name?.trim() || t('Crew')}</h2>
          <IconButton label={t('Edit crews in settings')} onPress={handleEditInSettings}>
            <Settings2 />
          </IconButton>
          <IconButton
            label={crewPolicyLabel(binding.policy)}
            tooltip={
              isCrewOnly
                ? t('Crew only: the lead delegates work only to its helpers')
                : t('Crew first: the lead may also delegate work to other agents')
            }
            isActive={isCrewOnly}
            isDisabled={isDisabled}
            onPress={() => onBindingChange({ ...binding, policy: isCrewOnly ? 'crew-first' : 'crew-only' })}
          >
            {isCrewOnly ? <Lock /> : <LockOpen />}
          </IconButton>
          {savedCrew ? (
            <>
              <IconButton
                label={t('Revert to {name}', { name: savedCrew.name })}
                isDisabled={isUnchanged}
                onPress={() => handleRevert(savedCrew)}
              >
                <RotateCcw />
              </IconButton>
              <FieldPicker
                {...ICON_MENU}
                icon={<Save />}
                placeholder={t('Save')}
                isDisabled={isUnchanged}
                options={[
                  { id: 'save-to', label: t('Save to {name}', { name: savedCrew.name }) },
                  { id: 'save-as-new', label: t('Save as a new crew') },
                ]}
                onChange={(choice) => handleSave(savedCrew, choice)}
              />
            </>
          ) : (
            <>
              <FieldPicker
                {...ICON_MENU}
                icon={<LayoutTemplate />}
                placeholder={t('Presets')}
                isDisabled={isDisabled || !defaultHelper}
                options={CREW_PRESETS.map(({ id, name, description }) => ({
                  id,
                  label: t(name),
                  hint: t(description),
                }))}
                onChange={handlePreset}
              />
              <IconButton
                label={t('Save as a crew')}
                isDisabled={isDisabled}
                onPress={() => setProposedName(t('My crew'))}
              >
                <Save />
              </IconButton>
            </>
          )}
        </>
      ) : (
        <CrewNameField proposed={proposedName} onDone={handleNamed} />
      )}
    </div>
  )
}

function CrewNameField({
  proposed,
  onDone,
}: {
  proposed: string
  /**
   * Receives the name when the user confirms, or undefined when the user cancels.
   */
  onDone: (name: string | undefined) => void
}) {
  // `maxLength` limits typing but not a value set from code, so the proposal is cut here. A saved
  // name of 38 characters plus " copy" has 43 and is shortened to 40. Later changes of `proposed`
  // are ignored, because it is only the initial state.
  const [name, setName] = useState(proposed.slice(0, MAX_CREW_NAME_LENGTH))
  const isValid = isValidCrewName(name)

  function handleKey(event: KeyboardEvent): void {
    // While text is being composed, Enter and Escape belong to the input method and must neither
    // save nor cancel.
    if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return
    // Escape closes only the name field, not the whole list.
    event.preventDefault()
    event.stopPropagation()
    // Enter with an invalid name, such as one made only of spaces, does nothing and leaves the
    // field open.
    if (event.key === 'Escape') onDone(undefined)
    else if (isValid) onDone(name)
  }

  return (
    <>
      <Input
        autoFocus
        data-crew-name-input
        aria-label={t('Crew name')}
        className="mr-1 min-w-0 flex-1"
        maxLength={MAX_CREW_NAME_LENGTH}
        value={name}
        onChange={({ target }) => setName(target.value)}
        onFocus={({ target }) => target.select()}
        onKeyDown={handleKey}
      />
      <IconButton label={t('Save')} isDisabled={!isValid} onPress={() => onDone(name)}>
        <Check />
      </IconButton>
    </>
  )
}
