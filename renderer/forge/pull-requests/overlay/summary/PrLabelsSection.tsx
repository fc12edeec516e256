/*
 * Shows the labels of a pull request and lets the user change them in a picker. Opening the picker
 * takes a snapshot of the current labels and requests the candidates. Toggling a row changes only
 * a local set of names, and closing compares this set with the snapshot and sends the difference
 * as one change. Snapshot and selection live together in `choice`, which also tells whether the
 * picker is open.
 */
import { Check, Pencil } from 'lucide-react'
import { useState } from 'react'
import type { ProcedureResult } from '../../../../contracts/procedures/catalogue.ts'
import type { PrLabel } from '../../../../contracts/records/git/pullRequest.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../../../frame/controls/PixelLoader.tsx'
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { forgePullRequestApi } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { PrLabelChip } from '../../parts/PrLabelChip.tsx'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails } from '../../scope/usePrSummary.ts'
import { PICKER_ROW, PickerSurface } from './PickerSurface.tsx'
import { PrSidebarSection } from './PrSidebarSection.tsx'
import { usePrForgeAction } from './usePrForgeAction.ts'

/**
 * Names to add and remove, relative to the picker's baseline. The object is spread into the
 * arguments of `setLabels`, so its field names must match them.
 */
type LabelChange = { add: string[]; remove: string[] }

const NO_LABELS: readonly PrLabel[] = []

export function PrLabelsSection() {
  const { cacheKey, scoped, readOnly } = usePrScope()
  const labels = usePrDetails(cacheKey)?.labels ?? NO_LABELS
  const { isPending, run } = usePrForgeAction()
  const mayChange = scoped?.capabilities.labels === true
  // Without the capability, an empty section would offer nothing. With it, the section stays, so
  // that a first label can be added. A read-only scope only disables the picker.
  if (!mayChange && labels.length === 0) return null
  return (
    <PrSidebarSection
      title={t('Labels')}
      action={
        mayChange && (
          <PrLabelPicker
            current={labels}
            disabled={readOnly || isPending}
            onApply={(change) => void run((api, on) => api.setLabels({ ...on, ...change }))}
          />
        )
      }
    >
      {labels.length === 0 ? (
        <p className="text-sm text-muted">{t('No labels')}</p>
      ) : (
        <div className="flex flex-wrap gap-1">
          {labels.map((label) => (
            <PrLabelChip key={label.name} label={label} />
          ))}
        </div>
      )}
    </PrSidebarSection>
  )
}

type PickerProps = {
  current: readonly PrLabel[]
  disabled: boolean
  /**
   * Called when the picker closes, and only if at least one name is added or removed.
   */
  onApply: (change: LabelChange) => void
}

type Choice = {
  /** The labels as they were when the picker opened. */
  baseline: readonly PrLabel[]
  /**
   * Names rather than label objects, so a label from the baseline and the candidate of the same
   * name count as one.
   */
  selected: ReadonlySet<string>
  /**
   * Stays undefined while loading and after a failure. `hasFailed` tells the two apart, and
   * without it the loader would never go away.
   */
  candidates?: ProcedureResult<'forgeListPrLabelCandidates'>
  hasFailed: boolean
  /** Whether the changes can't be sent at the moment. */
  isStuck: boolean
}

/** Collects changes to the labels, and applies them all when it closes. */
function PrLabelPicker({ current, disabled, onApply }: PickerProps) {
  const { scoped, location: projectLocation, prNumber, loading } = usePrScope()
  // Undefined means that the picker is closed.
  const [choice, setChoice] = useState<Choice>()
  const [query, setQuery] = useState('')
  // Does nothing once the picker is closed, so a late answer can't open it again. Merging into the
  // latest state also keeps the toggles that were made while the candidates were loading.
  const change = (fields: Partial<Choice>) => setChoice((last) => last && { ...last, ...fields })

  function open(): void {
    if (!scoped) return
    setQuery('')
    const selected = new Set(current.map(({ name }) => name))
    // Set before the request is answered, so the picker opens at once and the current labels can
    // already be toggled.
    setChoice({ baseline: current, selected, hasFailed: false, isStuck: false })
    forgePullRequestApi(scoped)
      .labelCandidates({ projectLocation, prNumber })
      .then(
        (candidates) => change({ candidates }),
        (error: unknown) => {
          // The picker stays open after a failure, and the labels of the baseline can still be
          // removed.
          change({ hasFailed: true })
          showFailure(error)
        },
      )
  }
  // Compares with the baseline, not with `current`, so a label that changed elsewhere in the
  // meantime isn't mistaken for the user's edit. With a baseline of `bug` and `ui` and a selection
  // of `ui` and `docs`, it adds `docs` and removes `bug`.
  function close(): void {
    if (!choice) return
    const { selected, baseline } = choice
    const before = baseline.map(({ name }) => name)
    const add = [...selected].filter((name) => !before.includes(name))
    const remove = before.filter((name) => !selected.has(name))
    // A label that was toggled twice is back in its first state, so it causes no request.
    const isChanged = add.length + remove.length > 0
    // Keeps `choice`, so the picker stays open with its selection and shows the notice. The user
    // can close it again later to retry, or discard the changes there. Without changes, it closes
    // even while disabled.
    if (isChanged && disabled) return change({ isStuck: true })
    if (isChanged) onApply({ add, remove })
    setChoice(undefined)
  }
  function toggle(name: string): void {
    if (!choice) return
    // Copied, because the set in the state must not be mutated.
    const selected = new Set(choice.selected)
    // `delete` returns false if the name wasn't selected, and only then is it added.
    if (!selected.delete(name)) selected.add(name)
    change({ selected })
  }

  const { baseline = [], selected, candidates, hasFailed, isStuck } = choice ?? {}
  // Include labels that the repository no longer has, so that they can be removed.
  const offered = new Map([...baseline, ...(candidates?.labels ?? [])].map((label) => [label.name, label]))
  const wanted = query.trim().toLowerCase()
  // A blank query matches each label. Those of the baseline come first, because a map keeps a
  // key's first position even when a candidate of the same name replaces its value.
  const matching = [...offered.values()].filter(({ name }) => name.toLowerCase().includes(wanted))
  return (
    <PickerSurface
      label={t('Edit labels')}
      searchLabel={t('Search labels')}
      isOpen={choice !== undefined}
      onOpenChange={(isOpen) => (isOpen ? open() : close())}
      query={query}
      onQueryChange={setQuery}
      isTruncated={candidates?.truncated === true}
      notice={
        isStuck && (
          <div role="alert" className="flex flex-col items-start gap-2 text-xs text-warning">
            {t("The labels can't be changed at the moment.")}
            <Button size="sm" variant="secondary" onPress={() => setChoice(undefined)}>
              {t('Discard')}
            </Button>
          </div>
        )
      }
      trigger={
        <IconButton
          size="sm"
          label={t('Edit labels')}
          tooltip={false}
          isDisabled={(disabled || loading) && !choice}
        >
          <Pencil />
        </IconButton>
      }
    >
      {!candidates && !hasFailed && (
        <div className="grid place-items-center p-3 text-muted">
          <PixelLoader size="xs" />
        </div>
      )}
      {(candidates || hasFailed) && matching.length === 0 && (
        <p className="p-2 text-sm text-muted">{t('No matching labels.')}</p>
      )}
      <div role="group" aria-label={t('Labels')}>
        {matching.map((label) => {
          const isSelected = selected?.has(label.name) === true
          return (
            <button
              key={label.name}
              type="button"
              role="checkbox"
              aria-checked={isSelected}
              className={PICKER_ROW}
              onClick={() => toggle(label.name)}
            >
              <Check aria-hidden className={`size-4 shrink-0 ${isSelected ? '' : 'invisible'}`} />
              <PrLabelChip label={label} />
            </button>
          )
        })}
      </div>
    </PickerSurface>
  )
}
