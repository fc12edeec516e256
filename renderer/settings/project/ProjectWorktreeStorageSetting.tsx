/*
 * Lets a project override where its host puts new worktrees. The host's settings supply the
 * defaults, and the project's own location, if it has one, takes precedence. Both controls write
 * through one helper, which clears the override once it would equal the host's choice. The folder
 * field appears only in the global mode.
 */
import type { Project } from '../../contracts/records/projects/project.ts'
import { Select } from '../../frame/controls/select/Select.tsx'
import { t } from '../../frame/text/t.ts'
import { projectConnectionKey } from '../../projects/machines/machine.ts'
import { setProjectWorktreeLocation } from '../../threads/actions/projects/projectSettings.ts'
import { SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import { storageModeOptions } from '../widgets/storageModeOptions.ts'
import { HostSettingsStatus, useHostSettingsScope } from '../widgets/useHostSettingsScope.tsx'
import { WorktreeBasePathField } from '../widgets/WorktreeBasePathField.tsx'

export function ProjectWorktreeStorageSetting({ project }: { project: Project }) {
  const connectionKey = projectConnectionKey(project)
  const scope = useHostSettingsScope({ connectionKey })
  const { settings } = scope
  // The project stores its own location only if that differs from the host's settings. So wait until these
  // are loaded.
  if (!settings) return <HostSettingsStatus scope={scope} />

  const isWsl = project.location.kind === 'wsl'
  // Without a location of its own, the project shows the host's mode and has no base path. The
  // host's path is only passed on as the field's default, so it isn't mistaken for a value of the
  // project.
  const { mode = settings.worktreeStorageMode, basePath } = project.worktreeLocation ?? {}
  const inherited = (isWsl ? settings.wslWorktreeBasePath : settings.worktreeBasePath)?.trim()
  function store(nextMode: string, nextPath: string | undefined): void {
    // For a host in global mode, clearing the folder gives an empty path, so undefined is stored
    // and the project follows later changes of the host again. With any path, or another mode, an
    // object is stored. The optional chaining is needed because the check above doesn't narrow the
    // type inside a hoisted function.
    const isAsHost = nextMode === settings?.worktreeStorageMode && !nextPath
    setProjectWorktreeLocation(
      project.id,
      isAsHost ? undefined : { mode: nextMode, ...(nextPath && { basePath: nextPath }) },
    )
  }
  return (
    <>
      <SettingsRow title={t('Storage location')} description={t("Where this project's new worktrees go.")}>
        <Select
          aria-label={t('Storage location')}
          className="w-60"
          options={storageModeOptions()}
          value={mode}
          onChange={(next) => store(next, next === 'global' ? basePath : undefined)}
        />
      </SettingsRow>
      {mode === 'global' && (
        <SettingsRow
          title={t('Base folder')}
          description={
            isWsl
              ? t('A path inside the WSL distribution, for this project only.')
              : t('For this project only, instead of the general folder.')
          }
        >
          <WorktreeBasePathField
            isWsl={isWsl}
            value={basePath ?? ''}
            defaultPath={inherited || undefined}
            remoteDesktopId={connectionKey}
            onChange={(path) => store('global', path.trim())}
          />
        </SettingsRow>
      )}
    </>
  )
}
