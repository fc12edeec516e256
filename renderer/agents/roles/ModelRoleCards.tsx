import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { PresentationMode } from '../../contracts/records/threads/threadConfig.ts'
import type { DesktopSettingsPatch } from '../../contracts/settings/desktopSettings.ts'
import { SegmentedTabs } from '../../frame/controls/SegmentedTabs.tsx'
import { type Message, t } from '../../frame/text/t.ts'
import { commitGenCandidates, resolveCommitGenModel } from '../../git/agents/commitGen.ts'
import {
  conflictResolverCandidates,
  resolveConflictResolverModel,
} from '../../git/agents/conflictResolver.ts'
import { listTitleProviders, resolveTitleModel } from '../../threads/actions/titles/runTitleGeneration.ts'
import { commitGenTask, conflictResolverTask, titleTask } from '../utilityTaskDefaults.ts'
import { UTILITY_TASK_PRESENTATION_MODE, type UtilityTaskSelectionEdit } from '../utilityTaskSelection.ts'
import {
  applyModelRoleChange,
  type ModelRole,
  type ModelRoleChoice,
  modelRoleKeys,
  modelRolePatch,
  readModelRoleValues,
} from './modelRole.ts'
import { ModelRoleCard } from './ModelRoleCard.tsx'

type RoleTexts = { title: Message; description?: Message; anchor?: string }

type Props = {
  settings: DesktopSettingsPatch
  texts: Record<ModelRole, RoleTexts>
  agentStatuses: readonly AgentStatus[]
  /** Whether to change the settings for projects inside WSL, which are stored separately. */
  isWsl: boolean
  isReadOnly: boolean
  /** Pass a function that gets the latest settings, so that two quick changes don't overwrite each other. */
  onChange: (patchOf: (current: DesktopSettingsPatch) => DesktopSettingsPatch | undefined) => void
}

/**
 * Selects the agents that write titles and commit messages and resolve conflicts, in the settings of one
 * host.
 */
export function ModelRoleCards({ settings, texts, agentStatuses, isWsl, isReadOnly, onChange }: Props) {
  const modeKey = isWsl ? 'wslConflictResolverPresentationMode' : 'conflictResolverPresentationMode'
  const resolverMode = settings[modeKey] ?? 'gui'

  function changeResolverMode(mode: PresentationMode): void {
    if (mode === resolverMode) return
    const keys = modelRoleKeys('conflictResolver', isWsl)
    onChange((current) => {
      const values = readModelRoleValues(current, keys)
      const selection = applyModelRoleChange(values, values, { kind: 'presentation' }, mode)
      return { ...(selection && modelRolePatch(keys, values.provider, selection)), [modeKey]: mode }
    })
  }

  function cardOf(role: ModelRole) {
    const { title, description, anchor } = texts[role]
    const keys = modelRoleKeys(role, isWsl)
    const presentation = role === 'conflictResolver' ? resolverMode : UTILITY_TASK_PRESENTATION_MODE
    return {
      ...(anchor && { anchorId: anchor }),
      heading: t(title),
      description: description ? t(description) : '',
      agentStatuses,
      isReadOnly,
      values: readModelRoleValues(settings, keys),
      onConfigChange: (next: ModelRoleChoice, edit: UtilityTaskSelectionEdit) =>
        onChange((current) => {
          const selection = applyModelRoleChange(readModelRoleValues(current, keys), next, edit, presentation)
          return selection && modelRolePatch(keys, next.provider, selection)
        }),
    }
  }

  return (
    <>
      <ModelRoleCard
        {...cardOf('titleGen')}
        allowDisabled
        requireOneShot
        defaultsHint={titleTask.getHint()}
        resolve={resolveTitleModel}
        getCandidates={listTitleProviders}
      />
      <ModelRoleCard
        {...cardOf('commitGen')}
        requireOneShot
        defaultsHint={commitGenTask.getHint()}
        resolve={resolveCommitGenModel}
        getCandidates={commitGenCandidates}
      />
      <ModelRoleCard
        {...cardOf('conflictResolver')}
        defaultsHint={conflictResolverTask.getHint()}
        resolve={resolveConflictResolverModel}
        getCandidates={conflictResolverCandidates}
        presentationMode={resolverMode}
        extraControls={
          <PresentationModeToggle
            value={resolverMode}
            isDisabled={isReadOnly}
            onChange={changeResolverMode}
          />
        }
      />
    </>
  )
}

type ToggleProps = {
  value: PresentationMode
  isDisabled: boolean
  onChange: (mode: PresentationMode) => void
}

function PresentationModeToggle({ value, isDisabled: disabled, onChange }: ToggleProps) {
  const tabs = [
    { id: 'gui', label: t('Chat'), disabled },
    { id: 'terminal', label: t('Terminal'), disabled },
  ] as const
  return (
    <SegmentedTabs
      ariaLabel={t('How the conflict resolver opens')}
      tabs={tabs}
      active={value}
      onChange={onChange}
    />
  )
}
