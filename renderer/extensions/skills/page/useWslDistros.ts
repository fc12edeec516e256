import { useHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { useListedWslDistros } from '../../../projects/machines/useListedWslDistros.ts'

/** The distributions of a Windows machine in which projects lie or agents were found. */
export function useWslDistros(
  projects: readonly Project[],
  connectionKey: string | undefined,
  platform: string | undefined,
): string[] {
  const { wsl } = useHostAgentStatusLists(connectionKey)
  const listed = useListedWslDistros(!connectionKey && platform === 'win32')
  const ofProjects = projects.flatMap(({ location }) => (location.kind === 'wsl' ? location.distro : []))
  const ofHost = connectionKey ? wsl.flatMap(({ envDistro }) => envDistro ?? []) : listed
  return [...new Set([...ofProjects, ...ofHost])]
}
