import { useEffect, useState } from 'react'
import { useHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { callHost } from '../../../runtime/bridge.ts'

/** The distributions of a Windows machine in which projects lie or agents were found. */
export function useWslDistros(
  projects: readonly Project[],
  connectionKey: string | undefined,
  platform: string | undefined,
): string[] {
  const [listed, setListed] = useState<readonly string[]>([])
  const { wsl } = useHostAgentStatusLists(connectionKey)
  const isListable = !connectionKey && platform === 'win32'
  useEffect(() => {
    if (isListable) ignoreFailure(callHost('listWslDistros').then(setListed))
  }, [isListable])
  const ofProjects = projects.flatMap(({ location }) => (location.kind === 'wsl' ? location.distro : []))
  const ofHost = connectionKey ? wsl.flatMap(({ envDistro }) => envDistro ?? []) : listed
  return [...new Set([...ofProjects, ...ofHost])]
}
