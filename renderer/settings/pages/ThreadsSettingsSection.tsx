/*
 * Renders the thread settings, which come from three sources: the host's settings through the
 * scope hook, the shared settings store, and a separate preference for confirming deletes. The
 * source decides when a row appears. Host rows wait for their value, and rows from the store need
 * a session in which neither scope nor transport is remote. The confirmation row also appears over
 * the remote transport.
 */
import { useState } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { Select } from '../../frame/controls/select/Select.tsx'
import { t } from '../../frame/text/t.ts'
import { devicePlatform } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import {
  confirmsThreadDeletes,
  setConfirmsThreadDeletes,
} from '../../threads/actions/removal/deletePreference.ts'
import { rowProps } from '../search/defineRows.ts'
import { THREADS_ROWS } from '../search/rows/threads.ts'
import { SettingsGroup, SettingsPage, SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import { SelectRow, SwitchRow } from '../widgets/settingRows.tsx'
import {
  type HostScopeProps,
  HostSettingsStatus,
  useHostSettingsScope,
} from '../widgets/useHostSettingsScope.tsx'
import { WholeNumberRow } from '../widgets/WholeNumberRow.tsx'

export function ThreadsSettingsSection(props: HostScopeProps) {
  const scope = useHostSettingsScope(props)
  // The two host rows are tested separately. A missing `followUpBehavior` shows the status in its
  // place, while a missing `autoArchiveDoneAfterDays` just drops the row. The latter is compared
  // with undefined, so a value of 0 still has its row.
  const { settings, update } = scope
  const local = useSharedSettingsStore()
  // With a remote scope over a local transport this is false and the transport test below is false
  // as well, so even the confirmation row is hidden. Over the remote transport this is false, too,
  // but that row stays.
  const isLocal = !scope.remote && !isRemoteHttpWebsocketTransport()
  // The preference is read through a plain function, which can't make React render again, so this
  // state holds a copy for the switch. The function is passed uncalled and runs on the first
  // render only.
  const [confirmsDeletes, showConfirmsDeletes] = useState(confirmsThreadDeletes)
  const isPhone = useCompactLayout()
  const followUpShortcut = devicePlatform() === 'darwin' ? t('⌘ Enter') : t('Ctrl+Enter')
  return (
    <SettingsPage title={t('Threads')}>
      {settings?.followUpBehavior ? (
        <SettingsRow
          {...rowProps(THREADS_ROWS.followUpBehavior)}
          {...(!isPhone && {
            description: t(
              'Steer the running turn, or wait in the queue until it ends. {followUpShortcut} does the opposite.',
              { followUpShortcut },
            ),
          })}
        >
          <Select
            aria-label={t(THREADS_ROWS.followUpBehavior.title)}
            className="min-w-40 max-w-full"
            options={[
              { id: 'steer', label: t('Steer') },
              { id: 'queue', label: t('Queue') },
            ]}
            value={settings.followUpBehavior}
            onChange={(id) => update({ followUpBehavior: id === 'queue' ? 'queue' : 'steer' })}
          />
        </SettingsRow>
      ) : (
        <HostSettingsStatus scope={scope} />
      )}
      {isLocal && (
        <WholeNumberRow
          row={THREADS_ROWS.unloadIdleThreadsAfter}
          step={10}
          value={local.staleThreadUnloadMinutes}
          onChange={local.setStaleThreadUnloadMinutes}
        />
      )}
      {settings?.autoArchiveDoneAfterDays !== undefined && (
        <WholeNumberRow
          row={THREADS_ROWS.autoArchiveDoneAfter}
          max={3650}
          value={settings.autoArchiveDoneAfterDays}
          onChange={(autoArchiveDoneAfterDays) => update({ autoArchiveDoneAfterDays })}
        />
      )}
      {isLocal && (
        <>
          <SwitchRow
            row={THREADS_ROWS.markDoneOnPrMerge}
            value={local.autoMarkDoneOnPrMerge}
            onChange={local.setAutoMarkDoneOnPrMerge}
          />
          <SelectRow
            row={THREADS_ROWS.defaultThreadRemoval}
            options={[
              { id: 'archive', label: t('Archive') },
              { id: 'delete', label: t('Delete') },
            ]}
            value={local.threadRemoveAction}
            onChange={local.setThreadRemoveAction}
          />
        </>
      )}
      {/* Each browser has its own value for this setting, so it can be changed in remote sessions, too. */}
      {(isLocal || isRemoteHttpWebsocketTransport()) && (
        <SwitchRow
          row={THREADS_ROWS.confirmThreadDelete}
          value={confirmsDeletes}
          onChange={(confirms) => {
            setConfirmsThreadDeletes(confirms)
            // Reads the preference back instead of using `confirms`, so the switch shows what is
            // really in effect. This must come after the write, or the switch would show the old
            // value.
            showConfirmsDeletes(confirmsThreadDeletes())
          }}
        />
      )}
      {isLocal && <HostResourceAdmissionRows />}
    </SettingsPage>
  )
}

/**
 * Each name is a key of both `THREADS_ROWS` and `hostResourceAdmission`, and the order here is the
 * order on screen. Without `as const` the names would be plain strings, too wide a type for these
 * lookups.
 */
const LIMITS = ['maxActiveAgentSessions', 'maxActiveTerminalShells', 'maxActiveGenerationHelpers'] as const

function HostResourceAdmissionRows() {
  const limits = useSharedSettingsStore((state) => state.hostResourceAdmission)
  // Taken from `getState`, so only a change of the limits renders these rows again. The setter
  // changes one limit, chosen by its name.
  const { setHostResourceLimit } = useSharedSettingsStore.getState()
  return (
    <SettingsGroup title={t('Limits of this machine')}>
      {LIMITS.map((name) => (
        <WholeNumberRow
          key={name}
          row={THREADS_ROWS[name]}
          isExact
          value={limits[name]}
          onChange={(limit) => setHostResourceLimit(name, limit)}
        />
      ))}
    </SettingsGroup>
  )
}
