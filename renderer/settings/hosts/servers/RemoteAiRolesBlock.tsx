/*
 * Lets the user edit the agent choices in a host's settings. The outer block decides from the
 * permissions and the connection what is visible, and which environment applies. The inner editor
 * reads the settings, lays the local edits over them and derives a patch from the difference.
 * Nothing is sent to the host until the user saves; then the edits are dropped and the host's
 * settings show through again.
 */
import { AppWindow, RefreshCw, SquareTerminal } from 'lucide-react'
import { useState } from 'react'
import { ModelRoleCards } from '../../../agents/roles/ModelRoleCards.tsx'
import type { DesktopSettingsPatch } from '../../../contracts/settings/desktopSettings.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { useAsyncOperation } from '../../../frame/util/useAsyncOperation.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import {
  refreshHostSettings,
  updateHostSettings,
  useHostSettings,
} from '../../../remote/settings/hostSettings.ts'
import { SettingsGroup } from '../../../frame/controls/SettingsForm.tsx'
import { aiRoleSettingsPatch } from './aiRoleSettingsPatch.ts'

const ROLE_TEXTS = {
  titleGen: { title: msg('Thread titles'), description: msg('Names new threads after their first message.') },
  commitGen: { title: msg('Commit messages'), description: msg('Writes a message from the staged changes.') },
  conflictResolver: {
    title: msg('Merge conflicts'),
    description: msg('Resolves conflicts in a separate thread.'),
  },
}

/**
 * Without canRead the block isn't rendered at all. Without canWrite it shows the choices but can't
 * change them.
 */
type Props = { connectionKey: string; isOnline: boolean; canRead: boolean; canWrite: boolean }

/** Selects the agents that a host uses for small tasks, such as writing titles. */
export function RemoteAiRolesBlock({ connectionKey, isOnline, canRead, canWrite }: Props) {
  const agents = useRemoteServersStore(({ runtime }) => runtime[connectionKey]?.agentStatuses)
  // The choice survives if the WSL agents disappear. The editor gets isWsl only while hasWsl is
  // true, so it falls back to Windows when the tabs are hidden.
  const [environment, setEnvironment] = useState<'windows' | 'wsl'>('windows')
  // Also false while the agent statuses are unknown, so the tabs appear only once there is an
  // agent in WSL.
  const hasWsl = Boolean(agents?.wsl.length)
  const environments = [
    { id: 'windows', label: t('Windows'), icon: <AppWindow /> },
    { id: 'wsl', label: t('WSL'), icon: <SquareTerminal /> },
  ] as const
  // Must stay below the hooks, because React needs the same hooks in each render, even if canRead
  // changes.
  if (!canRead) return null
  return (
    <SettingsGroup
      title={t('Agents for small tasks')}
      description={t('Which agents write titles and commit messages and resolve conflicts.')}
    >
      {isOnline && hasWsl && (
        <SegmentedTabs
          ariaLabel={t('Environment')}
          tabs={environments}
          active={environment}
          onChange={setEnvironment}
        />
      )}
      {isOnline ? (
        <RemoteAiRolesEditor
          connectionKey={connectionKey}
          canWrite={canWrite}
          isWsl={hasWsl && environment === 'wsl'}
        />
      ) : (
        <p className="text-sm text-muted">{t('Connect to the host to see its settings.')}</p>
      )}
    </SettingsGroup>
  )
}

type EditorProps = { connectionKey: string; canWrite: boolean; isWsl: boolean }

function RemoteAiRolesEditor({ connectionKey, canWrite, isWsl }: EditorProps) {
  const entry = useHostSettings(connectionKey)
  const agents = useRemoteServersStore(({ runtime }) => runtime[connectionKey]?.agentStatuses)
  // Holds only the changed values and not a full copy, so new values from the host still appear
  // for settings that the user hasn't touched.
  const [edits, setEdits] = useState<DesktopSettingsPatch>({})
  const saving = useAsyncOperation()
  const settings = entry?.settings
  // Settings take precedence over an error: the error and its retry button appear only if there
  // are no settings to show.
  if (!settings) {
    return entry?.error === undefined ? (
      <p role="status" className="flex items-center gap-2 text-sm text-muted">
        <PixelLoader />
        {t('Loading settings…')}
      </p>
    ) : (
      <div className="flex items-center gap-2">
        <FormError text={translateErrorMessage(entry.error)} />
        <IconButton label={t('Retry')} onPress={() => refreshHostSettings(connectionKey, entry.generation)}>
          <RefreshCw />
        </IconButton>
      </div>
    )
  }
  const edited = { ...settings, ...edits }
  // Derived again in each render, so it follows changes to the host's settings as well as the
  // user's edits.
  const patch = aiRoleSettingsPatch(settings, edited)
  const isDirty = Object.keys(patch).length > 0
  const save = () =>
    saving.run(async () => {
      // The cards are read-only while saving, so clearing the edits afterwards can't discard a
      // newer one. If the update fails, the edits remain and can be saved again.
      await updateHostSettings(connectionKey, () => patch)
      setEdits({})
    })
  // The cards report a change as a function that makes a patch from settings. It's applied to the
  // latest edits, so two changes in quick succession build on each other.
  return (
    <>
      <ModelRoleCards
        settings={edited}
        texts={ROLE_TEXTS}
        agentStatuses={agents?.[isWsl ? 'wsl' : 'windows'] ?? []}
        isWsl={isWsl}
        isReadOnly={!canWrite || saving.busy}
        onChange={(patchOf) => setEdits((before) => ({ ...before, ...patchOf({ ...settings, ...before }) }))}
      />
      {canWrite ? (
        <div className="flex items-center justify-end gap-3">
          <FormError text={saving.error} />
          <Button isDisabled={!isDirty} isPending={saving.busy} onPress={save}>
            {t('Save')}
          </Button>
        </div>
      ) : (
        <p className="text-xs text-muted">{t('This pairing can only view these settings.')}</p>
      )}
    </>
  )
}
