/*
 * Combines the search settings of a host and a project into one config. The result is memoized on
 * the four values, so it stays the same object between renders until one of them changes.
 */
import { useMemo } from 'react'
import { buildSearchConfig, type SearchConfig } from '../contracts/settings/searchConfig.ts'
import { useHostSetting } from '../remote/settings/hostSettings.ts'
import { useProject } from '../state/selectors/records.ts'

/** Returns what a file search excludes, according to the settings of the project and its host. */
export function useSearchConfig(hostId: string | undefined, projectId: string | undefined): SearchConfig {
  const globalUseIgnoreFiles = useHostSetting(hostId, 'searchUseIgnoreFiles')
  const globalExclude = useHostSetting(hostId, 'searchExclude')
  // An unknown project, or one without search settings, gives undefined for both values.
  const { useIgnoreFiles: projectUseIgnoreFiles, exclude: projectExclude } =
    useProject(projectId)?.searchSettings ?? {}
  return useMemo(
    () => buildSearchConfig({ globalUseIgnoreFiles, globalExclude, projectUseIgnoreFiles, projectExclude }),
    [globalUseIgnoreFiles, globalExclude, projectUseIgnoreFiles, projectExclude],
  )
}
