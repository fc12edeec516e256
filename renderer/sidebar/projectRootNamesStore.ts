import { useEffect } from 'react'
import { create } from 'zustand'
import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import type { ProjectLocation } from '../contracts/records/projects/location.ts'
import type { ProjectTreeEntry } from '../contracts/records/projects/projectFile.ts'
import { callHost } from '../runtime/bridge.ts'
import { projectLocationKey } from '../state/projects/projectLocationKey.ts'

type Request = { owners: (() => boolean)[]; promise: Promise<ProjectTreeEntry[]> }

/** The names of the files and folders directly in each project's folder, keyed by location. */
export const projectRootNamesStore = create<Record<string, ReadonlySet<string>>>()(() => ({}))

const requests = new Map<string, Request>()
const keyOf = (location: ProjectLocation) => projectLocationKey({ location }, { caseInsensitivePosix: false })
const noNames: ReadonlySet<string> = new Set()

/** Returns an empty set until the folder has been read. */
export function useProjectRootNames(location: ProjectLocation | undefined): ReadonlySet<string> {
  useEffect(() => {
    if (!location || projectRootNamesStore.getState()[keyOf(location)]) return undefined
    let isActive = true
    loadProjectRootNames(location, () => isActive).catch(ignoreFailure)
    return () => void (isActive = false)
  }, [location])
  return projectRootNamesStore((names) => (location && names[keyOf(location)]) ?? noNames)
}

/**
 * Loads the contents of a project's folder. Concurrent callers share a request, and its result is only stored
 * if `isActive` is still true for one of them.
 */
export function loadProjectRootNames(
  projectLocation: ProjectLocation,
  isActive: () => boolean,
): Promise<ProjectTreeEntry[]> {
  const key = keyOf(projectLocation)
  const running = requests.get(key)
  if (running?.owners.some((isOwnerActive) => isOwnerActive())) {
    running.owners.push(isActive)
    return running.promise
  }
  const owners = [isActive]
  const isNewest = () => requests.get(key)?.owners === owners
  const promise = callHost('listProjectTree', { projectLocation, directoryPath: '' })
    .then(({ entries }) => {
      if (isNewest() && owners.some((isOwnerActive) => isOwnerActive())) {
        projectRootNamesStore.setState({ [key]: new Set(entries.map(({ name }) => name)) })
      }
      return entries
    })
    .finally(() => isNewest() && requests.delete(key))
  requests.set(key, { owners, promise })
  return promise
}

export function forgetProjectRootNames(location: ProjectLocation): void {
  requests.delete(keyOf(location))
}
