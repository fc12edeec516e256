/*
 * Renders the settings page that assigns agents and models to the helper tasks. A host key decides
 * where settings are read and written: the paired host's view if there is one, the local shared
 * store otherwise. The cards receive the settings, the agent statuses of the chosen environment
 * and a single `write` callback that hides this difference.
 */
import { AppWindow, SquareTerminal } from 'lucide-react'
import { useState } from 'react'
import type { DesktopSettingsPatch } from '../../contracts/settings/desktopSettings.ts'
import { readSharedSettings, useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { SegmentedTabs } from '../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../frame/text/t.ts'
import { AI_ROWS } from '../../settings/search/rows/ai.ts'
import { SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import { HostSettingsStatus } from '../../settings/widgets/useHostSettingsScope.tsx'
import {
  usePairedHostSettingsView,
  useSettingsHostKey,
} from '../../settings/widgets/usePairedHostSettingsView.ts'
import { useHostAgentStatusLists } from '../statuses/hostAgentStatuses.ts'
import { ModelRoleCards } from './ModelRoleCards.tsx'

const ROLE_TEXTS = {
  titleGen: AI_ROWS.titleGeneration,
  commitGen: AI_ROWS.commitMessageGeneration,
  conflictResolver: AI_ROWS.conflictResolver,
}

/** Selects the agents for small tasks outside of threads, such as writing titles. */
export function AiRolesSettings({ connectionKey }: { connectionKey?: string | undefined }) {
  const hostKey = useSettingsHostKey(connectionKey)
  const paired = usePairedHostSettingsView(hostKey)
  const local = useSharedSettingsStore()
  const statuses = useHostAgentStatusLists(hostKey)
  const [variant, setVariant] = useState<'windows' | 'wsl'>('windows')
  const hasWsl = statuses.wsl.length > 0
  // Derived rather than read from `variant` alone: if the WSL list becomes empty while that tab is
  // selected, the page falls back to the Windows statuses.
  const wsl = hasWsl && variant === 'wsl'
  // A paired host's settings can be undefined, in which case the host's status is shown in place
  // of the cards.
  const settings: DesktopSettingsPatch | undefined = hostKey ? paired.settings : local
  const isReadOnly = hostKey !== undefined && !paired.canWrite

  function write(patchOf: (current: DesktopSettingsPatch) => DesktopSettingsPatch | undefined): void {
    // The paired view takes the function itself. Locally it is applied to settings read at the
    // time of the call, not to those of the last render, and an undefined patch writes nothing.
    if (hostKey) return paired.update(patchOf)
    const patch = patchOf(readSharedSettings())
    if (patch) local.patchSettings(patch)
  }

  const variants = [
    { id: 'windows', label: 'Windows', icon: <AppWindow /> },
    { id: 'wsl', label: 'WSL', icon: <SquareTerminal /> },
  ] as const
  return (
    <SettingsPage
      title={t('AI helpers')}
      description={t(
        'The agents and models for small tasks beside your threads. Auto picks the most suitable one.',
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
        <ModelRoleCards
          settings={settings}
          texts={ROLE_TEXTS}
          agentStatuses={wsl ? statuses.wsl : statuses.windows}
          isWsl={wsl}
          isReadOnly={isReadOnly}
          onChange={write}
        />
      ) : (
        <HostSettingsStatus scope={paired} />
      )}
    </SettingsPage>
  )
}
