/*
 * Renders the Git settings, which come from two places. The review mode is in the shared settings
 * store, while the defaults for pull requests belong to the host that the scope hook derives from
 * the props. Those are saved through the scope's `update`, one field per call. Until the host's
 * settings are there, a status takes the place of the pull request group.
 */
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { GIT_ROWS } from '../search/rows/git.ts'
import { SettingsGroup, SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import { SelectRow } from '../widgets/settingRows.tsx'
import {
  type HostScopeProps,
  HostSettingsStatus,
  useHostSettingsScope,
} from '../widgets/useHostSettingsScope.tsx'

/**
 * A pull request row appears only if the host's settings have a value for it. If
 * `prAutomationDefault` is missing while the other two are set, the group has two rows.
 */
export function GitSettingsPage(props: HostScopeProps) {
  const scope = useHostSettingsScope(props)
  const { settings, update } = scope
  // This hook runs even when the review mode row is hidden, because React needs the same hooks in
  // each render. The row is shown only if neither the scope nor the transport is remote.
  const reviewMode = useSharedSettingsStore((state) => state.gitReviewMode)
  return (
    <SettingsPage title={t('Git')}>
      {!scope.remote && !isRemoteHttpWebsocketTransport() && (
        <SelectRow
          row={GIT_ROWS.gitReviewMode}
          options={[
            { id: 'panel', label: t('Panel') },
            { id: 'page', label: t('Page') },
          ]}
          value={reviewMode}
          onChange={useSharedSettingsStore.getState().setGitReviewMode}
        />
      )}
      {settings ? (
        <SettingsGroup title={t('Pull requests')}>
          {settings.prCreateMode && (
            <SelectRow
              row={GIT_ROWS.defaultCreatePrAction}
              options={[
                { id: 'dialog', label: t('Show the dialog') },
                { id: 'auto', label: t('Create immediately') },
              ]}
              value={settings.prCreateMode}
              onChange={(prCreateMode) => update({ prCreateMode })}
            />
          )}
          {settings.prAutomationDefault && (
            <SelectRow
              row={GIT_ROWS.defaultPrAutomation}
              options={[
                { id: 'off', label: t('Do nothing') },
                { id: 'fix', label: t('Fix') },
                { id: 'merge', label: t('Fix and merge') },
              ]}
              value={settings.prAutomationDefault}
              onChange={(prAutomationDefault) => update({ prAutomationDefault })}
            />
          )}
          {settings.prMergeMethod && (
            <SelectRow
              row={GIT_ROWS.mergeMethod}
              options={[
                { id: 'merge', label: t('Merge commit') },
                { id: 'squash', label: t('Squash') },
                { id: 'rebase', label: t('Rebase') },
              ]}
              value={settings.prMergeMethod}
              onChange={(prMergeMethod) => update({ prMergeMethod })}
            />
          )}
        </SettingsGroup>
      ) : (
        <HostSettingsStatus scope={scope} />
      )}
    </SettingsPage>
  )
}
