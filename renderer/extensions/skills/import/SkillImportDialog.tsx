/*
 * Lets the user choose skills found in one place, the source, and has the host copy or link them
 * to a destination. The source scan and the destination scan are combined into candidates with a
 * state, and nearly everything on screen is derived from these candidates, the chosen ids and the
 * `replace` switch on each render. Changing the destination or the availability changes the
 * states, so it also clears the choices. `CandidateGroup` shows the candidates of one folder, and
 * reports ticks back to the dialog, which owns the selection.
 */
import { Checkbox } from '@heroui/react/checkbox'
import { ChevronDown, ChevronRight } from 'lucide-react'
import { useId, useState } from 'react'
import { callHostByKey } from '../../../remote/clients/callHostByKey.ts'
import { groupBy } from '../../../contracts/helpers/groupBy.ts'
import type { SkillAvailability, SkillScan } from '../../../contracts/records/extensions/skill.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { msg, t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { GLOBAL_SETTINGS_SCOPE_ID } from '../../../settings/widgets/scopeIds.ts'
import { SettingsScopePicker } from '../../../settings/widgets/SettingsScopePicker.tsx'
import { SkillTargetLabel } from '../page/SkillTargetLabel.tsx'
import { findSkillTarget, type SkillTarget, skillTargetLocation } from '../page/skillTarget.ts'
import { globalSkillsLabel, onlyHereLabel, sharedSkillsLabel } from '../page/skillTexts.ts'
import { useSkillScan } from '../useSkillScan.ts'
import { type ImportCandidate, isSelectable, listImportCandidates } from './importCandidates.ts'

export type SkillImportDialogProps = {
  /**
   * The scan of `sourceTarget`. It supplies the candidates, and also serves as the destination
   * scan while both places are the same.
   */
  scan: SkillScan
  projects: readonly Project[]
  wslDistros: readonly string[]
  /**
   * Where the skills come from. It stays fixed while the dialog is open, and is also the first
   * destination offered.
   */
  sourceTarget: SkillTarget
  /**
   * Selects the host for the destination scan and for the import itself.
   */
  connectionKey: string | undefined
  hostPlatform: string | undefined
  onClose: () => void
  /**
   * Called after the dialog has asked to be closed, and only if the import succeeded.
   */
  onImported: () => Promise<void>
}

/** Imports skills from the folders of other agents. */
export function SkillImportDialog(props: SkillImportDialogProps) {
  const { scan, projects, wslDistros, sourceTarget, connectionKey, hostPlatform, onClose, onImported } = props
  // Only the id is kept. The target is looked up on each render, so it follows changes to the
  // projects and distros.
  const [destinationId, setDestinationId] = useState(sourceTarget.id)
  const [availability, setAvailability] = useState<SkillAvailability>('shared')
  const [mode, setMode] = useState<'copy' | 'link'>('copy')
  const [replace, setReplace] = useState(false)
  // Ids of source skills, whatever their present state. A tick counts for the import only together
  // with `isSelectable`.
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  const [isImporting, setImporting] = useState(false)

  const target = findSkillTarget(destinationId, projects, wslDistros)
  const place = skillTargetLocation(target, connectionKey)
  // Runs even if the destination is the source, because a hook can't be called conditionally. Its
  // value is then ignored in favour of `scan`.
  const destination = useSkillScan(place, connectionKey)
  // Undefined until the scan of another destination has arrived.
  const destinationScan = target.id === sourceTarget.id ? scan : destination.value
  // Without a destination scan, no name counts as taken and each candidate appears as available.
  // That is provisional, which is why `canImport` also requires the scan. The destination affects
  // only the states: which skills are listed depends on the source alone.
  const candidates = listImportCandidates(
    { target: sourceTarget, scan },
    { target, availability, scan: destinationScan },
  )
  // With 3 available skills, 2 conflicts and 1 already imported, this has 3 entries, or 5 once
  // `replace` is on.
  const selectable = candidates.filter((candidate) => isSelectable(candidate, replace))
  // Taken from all candidates, not just the selectable ones, so a conflict that was chosen while
  // `replace` was on still counts here after it is turned off.
  const selected = candidates.filter(({ skill }) => chosen.has(skill.id))
  // The `every` check blocks the import as long as one chosen skill would need a replacement that
  // the user hasn't allowed. The check for a non-empty selection is needed too, because `every` is
  // true for an empty list.
  const canImport =
    destinationScan !== undefined &&
    selected.length > 0 &&
    selected.every((candidate) => isSelectable(candidate, replace)) &&
    !isImporting
  // Links are offered only within the global scope, and only if the host reports that it can
  // create them. For any other pair of places, copying is the only mode.
  const canLink =
    scan.canLinkToGlobal &&
    sourceTarget.id === GLOBAL_SETTINGS_SCOPE_ID &&
    target.id === GLOBAL_SETTINGS_SCOPE_ID
  const globalLabel = globalSkillsLabel(hostPlatform)

  // Choices and the consent to replace apply to one destination and availability. Kept across a
  // change, they could overwrite skills that the user has never seen marked as conflicts.
  function startOver(): void {
    setChosen(new Set())
    setReplace(false)
  }

  async function importSelected(): Promise<void> {
    // Locks the dialog and disables the import button, so that the same selection isn't sent
    // twice.
    setImporting(true)
    // The destination's location is spread into each entry under its own field names. The source's
    // fields get a `source` prefix, so that the two don't overwrite each other. A field that the
    // source lacks is left out, not sent as undefined.
    const source = skillTargetLocation(sourceTarget, connectionKey)
    try {
      // Sends the whole selection in one call, so there is one outcome to report for all the
      // skills.
      await callHostByKey(connectionKey, 'importSkills', {
        skills: selected.map(({ skill }) => ({
          sourcePath: skill.absolutePath,
          ...place,
          ...(source.projectLocation && { sourceProjectLocation: source.projectLocation }),
          ...(source.wslDistro && { sourceWslDistro: source.wslDistro }),
          destinationScope: target.scope,
          availability,
          mode,
          replace,
        })),
      })
    } catch (error) {
      showFailure(error, { title: t('The import failed.') })
      // Unlocks the dialog with the choices intact, so that the user can try again. The successful
      // path needs no such step, because it closes the dialog.
      setImporting(false)
      return
    }
    // One skill gives "The skill was imported.", and three give "3 skills were imported."
    toast.success(
      t('{count, plural, one {The skill was} other {# skills were}} imported.', { count: selected.length }),
    )
    // Closes before waiting for `onImported`, so the user doesn't have to watch the follow-up
    // work. That call is outside the `try`, so a failure in it isn't reported as a failed import.
    onClose()
    await onImported()
  }

  return (
    <Modal
      isOpen
      size="lg"
      isLocked={isImporting}
      onOpenChange={(isOpen) => !isOpen && onClose()}
      title={t('Import skills')}
      footer={
        <div className="flex w-full items-center gap-3">
          <p aria-live="polite" className="flex-1 text-xs text-muted tabular-nums">
            {t('{count, plural, one {# skill} other {# skills}} can be imported', {
              count: selectable.length,
            })}
          </p>
          <Button isPending={isImporting} isDisabled={!canImport} onPress={() => void importSelected()}>
            {t('Import')}
          </Button>
        </div>
      }
    >
      <div className="space-y-3">
        <div className="flex flex-wrap items-center gap-2">
          <span className="text-sm">{t('Import to')}</span>
          <SettingsScopePicker
            projects={projects}
            wslDistros={wslDistros}
            globalLabel={globalLabel}
            value={target.id}
            ariaLabel={t('Import to')}
            placement="bottom start"
            onChange={(id) => {
              setDestinationId(id)
              // The new destination may not allow links. The option would then vanish from the
              // list while `link` was still the mode to be sent.
              setMode('copy')
              startOver()
            }}
            trigger={
              <Button variant="secondary" className="max-w-56 min-w-0">
                <SkillTargetLabel target={target} globalLabel={globalLabel} purpose={t('Import to')} />
                <ChevronDown />
              </Button>
            }
          />
          <Select
            aria-label={t('Who can use them')}
            className="min-w-42 max-w-full"
            options={[
              { id: 'shared', label: sharedSkillsLabel() },
              { id: 'quorvane', label: onlyHereLabel() },
            ]}
            value={availability}
            onChange={(id) => {
              // The picker hands over a plain string. Comparing it narrows the type without a
              // cast, and any other id becomes `shared`.
              setAvailability(id === 'quorvane' ? id : 'shared')
              // The same skill can change state here: one that is already imported as shared may
              // be available for the other choice, because names are compared within one
              // availability.
              startOver()
            }}
          />
          <Select
            aria-label={t('Import as')}
            className="min-w-24"
            options={[
              { id: 'copy', label: t(msg('Copy', 'way to import a skill: a copy, not a link')) },
              ...(canLink
                ? [
                    {
                      id: 'link',
                      label: t(msg('Link', 'way to import a skill: a link to the original, not a copy')),
                    },
                  ]
                : []),
            ]}
            value={mode}
            onChange={(id) => setMode(id === 'link' ? id : 'copy')}
          />
        </div>
        <p className="text-xs text-muted">
          {mode === 'link'
            ? t('A link follows every change to the original, and breaks if the original is deleted.')
            : t("A copy doesn't change or disappear with the original.")}
        </p>
        {candidates.length === 0 ? (
          <p className="py-6 text-center text-sm text-muted">{t('No other agent has skills here.')}</p>
        ) : (
          <>
            <div className="flex items-center gap-3">
              <TickBox
                label={t('Select all')}
                isSelected={selectable.length > 0 && selectable.every(({ skill }) => chosen.has(skill.id))}
                isIndeterminate={selectable.some(({ skill }) => chosen.has(skill.id))}
                isDisabled={selectable.length === 0}
                onChange={(isOn) => setChosen(new Set(isOn ? selectable.map(({ skill }) => skill.id) : []))}
              />
              <p aria-live="polite" className="text-xs text-muted tabular-nums">
                {t('{selected} of {total} selected', {
                  selected: selected.length,
                  total: selectable.length,
                })}
              </p>
            </div>
            {[...groupBy(candidates, ({ skill }) => skill.rootPath)].map(([rootPath, members]) => (
              <CandidateGroup
                key={rootPath}
                members={members}
                replace={replace}
                chosen={chosen}
                onChange={(id, isOn) =>
                  setChosen((ids) =>
                    isOn ? new Set(ids).add(id) : new Set([...ids].filter((other) => other !== id)),
                  )
                }
              />
            ))}
          </>
        )}
        {candidates.some(({ state }) => state === 'conflict') && (
          <TickBox
            label={t('Replace skills with the same name')}
            isSelected={replace}
            onChange={setReplace}
          />
        )}
      </div>
    </Modal>
  )
}

/**
 * The candidates of one root folder. The group holds no selection of its own.
 */
type GroupProps = {
  members: readonly ImportCandidate[]
  replace: boolean
  chosen: ReadonlySet<string>
  /**
   * Reports one skill and its new state. The dialog answers with a new set instead of changing the
   * old one, because React would skip the update for the same object.
   */
  onChange: (id: string, isOn: boolean) => void
}

function CandidateGroup({ members, replace, chosen, onChange }: GroupProps) {
  // Groups start closed. The state survives a change of destination, because the groups are keyed
  // by root folder and the source skills stay the same.
  const [isOpen, setOpen] = useState(false)
  const id = useId()
  // A group arises from a skill with this root folder, so there is a first member. Its labels
  // stand for the whole group.
  const { providerLabel, scope, scopeLabel, rootPath } = members[0]!.skill
  return (
    <section>
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={id}
        className="flex min-h-row w-full items-center gap-2 rounded-md pr-1.5 text-left text-sm outline-focus hover:bg-default-soft focus-visible:outline-2"
        onClick={() => setOpen(!isOpen)}
      >
        <ChevronRight
          aria-hidden
          className={`size-4 shrink-0 transition-transform ${isOpen ? 'rotate-90' : ''}`}
        />
        <span className="shrink-0 font-medium">{providerLabel}</span>
        <span className="shrink-0 text-xs text-muted">{scope === 'global' ? t('Global') : scopeLabel}</span>
        <span className="min-w-0 flex-1 truncate text-xs text-muted">{rootPath}</span>
        <span className="text-xs text-muted tabular-nums">{members.length}</span>
      </button>
      {isOpen && (
        <ul id={id} className="space-y-2 py-1 pl-6">
          {members.map((candidate) => {
            const { skill, state } = candidate
            // Decides both whether the box can be used and whether its tick is shown. A chosen
            // conflict therefore loses its visible tick when `replace` is turned off, and regains
            // it when that is turned on again.
            const isEnabled = isSelectable(candidate, replace)
            return (
              <li key={skill.id}>
                <TickBox
                  label={skill.name}
                  description={skill.description}
                  note={
                    state === 'conflict'
                      ? t('A skill with this name already exists')
                      : state === 'already-imported'
                        ? t('Already shared')
                        : undefined
                  }
                  isDisabled={!isEnabled}
                  isSelected={isEnabled && chosen.has(skill.id)}
                  onChange={(isOn) => onChange(skill.id, isOn)}
                />
              </li>
            )
          })}
        </ul>
      )}
    </section>
  )
}

/**
 * Properties of a checkbox with a label, an optional warning beside it and an optional description
 * of up to two lines.
 */
type TickBoxProps = {
  label: string
  description?: string | undefined
  note?: string | undefined
  isSelected: boolean
  isIndeterminate?: boolean
  isDisabled?: boolean
  onChange: (isOn: boolean) => void
}

/**
 * "Select all" passes `isIndeterminate` as soon as one skill is chosen. With 2 of 5 chosen, the
 * box shows the mixed state. With 5 of 5, both flags are true, and `isSelected` wins so that a
 * full tick appears. The remaining properties go to the checkbox unchanged.
 */
function TickBox({ label, description, note, isSelected, isIndeterminate = false, ...props }: TickBoxProps) {
  return (
    <Checkbox {...props} isSelected={isSelected} isIndeterminate={isIndeterminate && !isSelected}>
      <Checkbox.Content className="items-start">
        <Checkbox.Control className="mt-0.5">
          <Checkbox.Indicator />
        </Checkbox.Control>
        <span className="min-w-0 text-sm">
          {label}
          {note && <span className="ml-2 text-xs text-warning">{note}</span>}
          {description && <span className="line-clamp-2 text-xs text-muted">{description}</span>}
        </span>
      </Checkbox.Content>
    </Checkbox>
  )
}
