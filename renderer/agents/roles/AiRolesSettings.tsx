import { AppWindow, SquareTerminal } from 'lucide-react'
import { useState } from 'react'
import type { PresentationMode } from '../../contracts/records/threads/threadConfig.ts'
import type { DesktopSettingsPatch } from '../../contracts/settings/desktopSettings.ts'
import { readSharedSettings, useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { SegmentedTabs } from '../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../frame/text/t.ts'
import { commitGenCandidates, resolveCommitGenModel } from '../../git/agents/commitGen.ts'
import {
  conflictResolverCandidates,
  resolveConflictResolverModel,
} from '../../git/agents/conflictResolver.ts'
import { AI_ROWS } from '../../settings/search/rows/ai.ts'
import { SettingsPage } from '../../settings/SettingsForm.tsx'
import { HostSettingsStatus } from '../../settings/widgets/useHostSettingsScope.tsx'
import {
  usePairedHostSettingsView,
  useSettingsHostKey,
} from '../../settings/widgets/usePairedHostSettingsView.ts'
import { listTitleProviders, resolveTitleModel } from '../../threads/actions/titles/runTitleGeneration.ts'
import { useHostAgentStatusLists } from '../statuses/hostAgentStatuses.ts'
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

/** Which agents do the small tasks outside of threads. */
export function AiRolesSettings({ connectionKey }: { connectionKey?: string | undefined }) {
  const hostKey = useSettingsHostKey(connectionKey)
  const paired = usePairedHostSettingsView(hostKey)
  const local = useSharedSettingsStore()
  const statuses = useHostAgentStatusLists(hostKey)
  const [variant, setVariant] = useState<'windows' | 'wsl'>('windows')
  const hasWsl = statuses.wsl.length > 0
  const wsl = hasWsl && variant === 'wsl'
  const settings: DesktopSettingsPatch | undefined = hostKey ? paired.settings : local
  const isReadOnly = hostKey !== undefined && !paired.canWrite
  const modeKey = wsl ? 'wslConflictResolverPresentationMode' : 'conflictResolverPresentationMode'
  const resolverMode = settings?.[modeKey] ?? 'gui'

  /** From the host's settings as they are then, so that two quick changes both hold. */
  function write(patchOf: (current: DesktopSettingsPatch) => DesktopSettingsPatch | undefined): void {
    if (hostKey) return paired.update(patchOf)
    const patch = patchOf(readSharedSettings())
    if (patch) local.patchSettings(patch)
  }

  function changeResolverMode(mode: PresentationMode): void {
    if (mode === resolverMode) return
    const keys = modelRoleKeys('conflictResolver', wsl)
    write((current) => {
      const values = readModelRoleValues(current, keys)
      const selection = applyModelRoleChange(values, values, { kind: 'presentation' }, mode)
      return { ...(selection && modelRolePatch(keys, values.provider, selection)), [modeKey]: mode }
    })
  }

  function cardOf(role: ModelRole, row: (typeof AI_ROWS)[keyof typeof AI_ROWS]) {
    const keys = modelRoleKeys(role, wsl)
    const presentation = role === 'conflictResolver' ? resolverMode : UTILITY_TASK_PRESENTATION_MODE
    return {
      anchorId: row.anchor,
      heading: t(row.title),
      description: row.description ? t(row.description) : '',
      agentStatuses: wsl ? statuses.wsl : statuses.windows,
      isReadOnly,
      values: readModelRoleValues(settings ?? {}, keys),
      onConfigChange: (next: ModelRoleChoice, edit: UtilityTaskSelectionEdit) =>
        write((current) => {
          const selection = applyModelRoleChange(readModelRoleValues(current, keys), next, edit, presentation)
          return selection && modelRolePatch(keys, next.provider, selection)
        }),
    }
  }

  const variants = [
    { id: 'windows', label: 'Windows', icon: <AppWindow /> },
    { id: 'wsl', label: 'WSL', icon: <SquareTerminal /> },
  ] as const
  return (
    <SettingsPage
      title={t('AI helpers')}
      description={t(
        'Which agent and model do the small tasks beside your threads. Auto takes the one that suits best.',
      )}
      actions={
        hasWsl && (
          <SegmentedTabs
            ariaLabel={t('Environment')}
            tabs={variants}
            active={variant}
            onChange={setVariant}
          />
        )
      }
    >
      {settings ? (
        <>
          <ModelRoleCard
            {...cardOf('titleGen', AI_ROWS.titleGeneration)}
            allowDisabled
            requireOneShot
            defaultsHint={titleTask.getHint()}
            resolve={resolveTitleModel}
            getCandidates={listTitleProviders}
          />
          <ModelRoleCard
            {...cardOf('commitGen', AI_ROWS.commitMessageGeneration)}
            requireOneShot
            defaultsHint={commitGenTask.getHint()}
            resolve={resolveCommitGenModel}
            getCandidates={commitGenCandidates}
          />
          <ModelRoleCard
            {...cardOf('conflictResolver', AI_ROWS.conflictResolver)}
            defaultsHint={conflictResolverTask.getHint()}
            resolve={resolveConflictResolverModel}
            getCandidates={conflictResolverCandidates}
            presentationMode={resolverMode}
            extraControls={
              <PresentationModeToggle
                ariaLabel={t('How the conflict resolver opens')}
                value={resolverMode}
                isDisabled={isReadOnly}
                onChange={changeResolverMode}
              />
            }
          />
        </>
      ) : (
        <HostSettingsStatus scope={paired} />
      )}
    </SettingsPage>
  )
}

function PresentationModeToggle({
  ariaLabel,
  value,
  isDisabled: disabled,
  onChange,
}: {
  ariaLabel: string
  value: PresentationMode
  isDisabled: boolean
  onChange: (mode: PresentationMode) => void
}) {
  const tabs = [
    { id: 'gui', label: t('Chat'), disabled },
    { id: 'terminal', label: t('Terminal'), disabled },
  ] as const
  return <SegmentedTabs ariaLabel={ariaLabel} tabs={tabs} active={value} onChange={onChange} />
}
