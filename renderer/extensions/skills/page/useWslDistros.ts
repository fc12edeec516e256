import { useHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { useListedWslDistros } from '../../../projects/machines/useListedWslDistros.ts'

/**
 * Returns the WSL distributions of a Windows machine. Those of a paired host are only known if they contain
 * projects or agents.
 */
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
