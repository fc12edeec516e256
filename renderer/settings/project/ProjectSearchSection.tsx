/*
 * Edits what file search skips in a project, layered over the settings of its host. The switch for
 * ignore files uses the host's value until the project sets its own, and the patterns are edited
 * against a baseline. Each change rebuilds the project's settings and saves them for the group.
 */
import type { Project } from '../../contracts/records/projects/project.ts'
import { DEFAULT_SEARCH_EXCLUDE } from '../../contracts/settings/searchConfig.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { projectConnectionKey } from '../../projects/machines/machine.ts'
import { useHostSetting } from '../../remote/settings/hostSettings.ts'
import { SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import { SearchSettingsEditor } from '../widgets/SearchSettingsEditor.tsx'
import { setGroupSearchSettings } from './groupWriters.ts'
import { SettingDifferenceNotice } from './SettingDifferenceNotice.tsx'
import { SettingScopeNote } from './SettingScopeNote.tsx'

export function ProjectSearchSection({ project }: { project: Project }) {
  const { id, searchSettings } = project
  const hostUses = useHostSetting(projectConnectionKey(project), 'searchUseIgnoreFiles')
  const hostExclude = useHostSetting(projectConnectionKey(project), 'searchExclude')
  // useIgnoreFiles gets no default, because undefined means inherited while false is a setting of
  // its own.
  const { useIgnoreFiles, exclude = {} } = searchSettings ?? {}
  const isOverridden = useIgnoreFiles !== undefined
  // Replaces both parts at once, so callers pass on the part they don't change. store(false, {})
  // saves only useIgnoreFiles, and store(undefined, {}) saves undefined instead of an empty
  // object.
  function store(uses: boolean | undefined, patterns: Record<string, boolean>): void {
    const next = {
      ...(uses !== undefined && { useIgnoreFiles: uses }),
      ...(Object.keys(patterns).length > 0 && { exclude: patterns }),
    }
    setGroupSearchSettings(id, Object.keys(next).length > 0 ? next : undefined)
  }
  const inheritedNote = hostUses ? t('On, as for all projects.') : t('Off, as for all projects.')
  // Reset clears the switch but keeps the patterns. In the baseline, the host's patterns follow
  // the defaults and win for equal keys.
  return (
    <SettingsPage title={t('Search')} description={t('What file search skips in this project.')}>
      <SettingScopeNote projectId={id} scope="shared" />
      <SettingDifferenceNotice
        projectId={id}
        setting={t('File search')}
        read={(member) => member.searchSettings}
        onApplyEverywhere={() => setGroupSearchSettings(id, searchSettings)}
      />
      <SearchSettingsEditor
        useIgnoreFiles={useIgnoreFiles ?? hostUses}
        useIgnoreFilesNote={isOverridden ? t('This project has its own setting.') : inheritedNote}
        useIgnoreFilesResetAction={
          isOverridden && (
            <Button size="sm" variant="ghost" onPress={() => store(undefined, exclude)}>
              {t('Reset')}
            </Button>
          )
        }
        onUseIgnoreFilesChange={(uses) => store(uses, exclude)}
        baseline={{ ...DEFAULT_SEARCH_EXCLUDE, ...hostExclude }}
        value={exclude}
        onValueChange={(patterns) => store(useIgnoreFiles, patterns)}
      />
    </SettingsPage>
  )
}
