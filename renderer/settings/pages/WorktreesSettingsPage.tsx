/*
 * Renders the settings for where a host keeps its worktrees. The storage mode steers the page:
 * without one, the status is shown instead of the choice, and only the `global` mode adds the rows
 * for base folders. The second of these is for WSL and also depends on the projects in the app
 * store.
 */
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { rowProps } from '../search/defineRows.ts'
import { WORKTREES_ROWS } from '../search/rows/worktrees.ts'
import { SettingsPage, SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import { SelectRow } from '../widgets/settingRows.tsx'
import { storageModeOptions } from '../widgets/storageModeOptions.ts'
import {
  type HostScopeProps,
  HostSettingsStatus,
  useHostSettingsScope,
} from '../widgets/useHostSettingsScope.tsx'
import { useSettingsHostKey } from '../widgets/usePairedHostSettingsView.ts'
import { WorktreeBasePathField } from '../widgets/WorktreeBasePathField.tsx'

export function WorktreesSettingsPage(props: HostScopeProps) {
  const scope = useHostSettingsScope(props)
  const { settings, update } = scope
  const hostKey = useSettingsHostKey(props.connectionKey)
  // Without a host key, any WSL project counts. With the key `a`, a WSL project whose
  // `remoteServerId` is `b` doesn't count, and the WSL row stays hidden. The selector returns a
  // boolean, so a change to the projects renders this page again only if the answer changes.
  const hasWslProject = useAppStore(({ projects }) =>
    projects.some(
      ({ location, remoteServerId }) => location.kind === 'wsl' && (!hostKey || remoteServerId === hostKey),
    ),
  )
  // Undefined both without settings and in settings that lack a mode. TypeScript doesn't conclude
  // from a set `mode` that `settings` exists, hence the optional chaining in the rows below.
  const mode = settings?.worktreeStorageMode
  return (
    <SettingsPage
      title={t('Worktrees')}
      description={t(
        'A worktree is a separate checkout in which an agent works undisturbed. Each project can have its own folder for them.',
      )}
    >
      {mode ? (
        <SelectRow
          row={WORKTREES_ROWS.storageLocation}
          width={240}
          options={storageModeOptions()}
          value={mode}
          onChange={(worktreeStorageMode) => update({ worktreeStorageMode })}
        />
      ) : (
        <HostSettingsStatus scope={scope} />
      )}
      {mode === 'global' && (
        <SettingsRow {...rowProps(WORKTREES_ROWS.baseFolder)}>
          <WorktreeBasePathField
            isWsl={false}
            value={settings?.worktreeBasePath ?? ''}
            remoteDesktopId={hostKey}
            onChange={(worktreeBasePath) => update({ worktreeBasePath })}
          />
        </SettingsRow>
      )}
      {mode === 'global' && hasWslProject && (
        <SettingsRow {...rowProps(WORKTREES_ROWS.wslBaseFolder)}>
          <WorktreeBasePathField
            isWsl
            value={settings?.wslWorktreeBasePath ?? ''}
            onChange={(wslWorktreeBasePath) => update({ wslWorktreeBasePath })}
          />
        </SettingsRow>
      )}
    </SettingsPage>
  )
}
