/*
 * Renders the host's defaults for what file search skips. The scope hook supplies the settings and
 * the function that saves them, and a shared editor displays them. Each of the editor's two
 * callbacks saves only its own field.
 */
import { DEFAULT_SEARCH_EXCLUDE } from '../../contracts/settings/searchConfig.ts'
import { rich } from '../../frame/text/rich.ts'
import { t } from '../../frame/text/t.ts'
import { SEARCH_ROWS } from '../search/rows/search.ts'
import { SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import { SearchSettingsEditor } from '../widgets/SearchSettingsEditor.tsx'
import {
  type HostScopeProps,
  HostSettingsStatus,
  useHostSettingsScope,
} from '../widgets/useHostSettingsScope.tsx'

export function SearchSettingsPage(props: HostScopeProps) {
  const scope = useHostSettingsScope(props)
  const { searchUseIgnoreFiles: usesIgnoreFiles, searchExclude: exclude } = scope.settings ?? {}
  // The comparison with undefined matters because false is a valid choice. With a plain test for a
  // falsy value, turning ignore files off would replace the editor with the status, and the user
  // couldn't turn them on again here.
  return (
    <SettingsPage
      title={t('Search')}
      description={t('What file search skips. Projects can add to this or override it.')}
    >
      {usesIgnoreFiles === undefined || !exclude ? (
        <HostSettingsStatus scope={scope} />
      ) : (
        <SearchSettingsEditor
          useIgnoreFilesAnchorId={SEARCH_ROWS.useIgnoreFiles.anchor}
          excludePatternsAnchorId={SEARCH_ROWS.excludePatterns.anchor}
          useIgnoreFiles={usesIgnoreFiles}
          useIgnoreFilesNote={rich('Skips what <code>.gitignore</code> files list.', {
            code: <code className="font-mono" />,
          })}
          onUseIgnoreFilesChange={(searchUseIgnoreFiles) => scope.update({ searchUseIgnoreFiles })}
          baseline={DEFAULT_SEARCH_EXCLUDE}
          value={exclude}
          onValueChange={(searchExclude) => scope.update({ searchExclude })}
        />
      )}
    </SettingsPage>
  )
}
