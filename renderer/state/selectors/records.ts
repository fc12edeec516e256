import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../app/store.ts'

/** Maps the threads of a list by id. The map is built once per list. */
export const threadsById = byId<Thread>()
export const projectsById = byId<Project>()

export function useThread(threadId: string | null | undefined): Thread | undefined {
  return useAppStore(({ threads }) => (threadId ? threadsById(threads).get(threadId) : undefined))
}

export function useProject(projectId: string | null | undefined): Project | undefined {
  return useAppStore(({ projects }) => (projectId ? projectsById(projects).get(projectId) : undefined))
}

export function getThread(threadId: string): Thread | undefined {
  return threadsById(useAppStore.getState().threads).get(threadId)
}

/**
 * Finds a thread by the id it was launched with. For a thread of a paired host, that is the id on the host,
 * which differs from the one in this window.
 */
export function getLaunchedThread(launchId: string): Thread | undefined {
  return useAppStore.getState().threads.find(({ id, remoteId }) => id === launchId || remoteId === launchId)
}

export function getProject(projectId: string): Project | undefined {
  return projectsById(useAppStore.getState().projects).get(projectId)
}

function byId<T extends { id: string }>(): (records: readonly T[]) => ReadonlyMap<string, T> {
  const maps = new WeakMap<readonly T[], ReadonlyMap<string, T>>()
  return (records) => {
    let map = maps.get(records)
    if (!map) maps.set(records, (map = new Map(records.map((record) => [record.id, record]))))
    return map
  }
}
