import type { Project } from '../../renderer/contracts/records/project.ts'
import type { Thread } from '../../renderer/contracts/records/thread.ts'
import type { Store } from './openStore.ts'

/** The rows of projects and threads, in the order the user gave them. */
export type Catalog = {
  projects(): Project[]
  project(id: string): Project | undefined
  /** A new project comes last. */
  saveProject(project: Project): void
  removeProject(id: string): void
  orderProjects(ids: readonly string[]): void

  threads(): Thread[]
  threadsOf(projectId: string): Thread[]
  thread(id: string): Thread | undefined
  /** A new thread comes first. */
  saveThread(thread: Thread): void
  removeThread(id: string): void
  orderThreads(ids: readonly string[]): void
}

type Row = { record: string }

export function createCatalog(store: Store): Catalog {
  const read = <T>(row: Row | undefined) => (row ? (JSON.parse(row.record) as T) : undefined)
  const readAll = <T>(rows: Row[]) => rows.map((row) => JSON.parse(row.record) as T)
  const projectsInOrder = store.prepare('SELECT record FROM projects ORDER BY position')
  const projectById = store.prepare('SELECT record FROM projects WHERE id = ?')
  const putProject = store.prepare(`
    INSERT INTO projects (id, record, position)
    VALUES (?, ?, (SELECT coalesce(max(position), 0) + 1 FROM projects))
    ON CONFLICT (id) DO UPDATE SET record = excluded.record`)
  const dropProject = store.prepare('DELETE FROM projects WHERE id = ?')
  const placeProject = store.prepare('UPDATE projects SET position = ? WHERE id = ?')

  const threadsInOrder = store.prepare('SELECT record FROM threads ORDER BY position')
  const threadsByProject = store.prepare('SELECT record FROM threads WHERE project_id = ? ORDER BY position')
  const threadById = store.prepare('SELECT record FROM threads WHERE id = ?')
  const putThread = store.prepare(`
    INSERT INTO threads (id, project_id, record, position)
    VALUES (?, ?, ?, (SELECT coalesce(min(position), 0) - 1 FROM threads))
    ON CONFLICT (id) DO UPDATE SET project_id = excluded.project_id, record = excluded.record`)
  const dropThread = store.prepare('DELETE FROM threads WHERE id = ?')
  const placeThread = store.prepare('UPDATE threads SET position = ? WHERE id = ?')

  return {
    projects: () => readAll(projectsInOrder.all()),
    project: (id) => read(projectById.get(id)),
    saveProject: (project) => void putProject.run(project.id, JSON.stringify(project)),
    removeProject: (id) => void dropProject.run(id),
    orderProjects: (ids) => store.transaction(() => ids.forEach((id, index) => placeProject.run(index, id))),

    threads: () => readAll(threadsInOrder.all()),
    threadsOf: (projectId) => readAll(threadsByProject.all(projectId)),
    thread: (id) => read(threadById.get(id)),
    saveThread: (thread) => void putThread.run(thread.id, thread.projectId, JSON.stringify(thread)),
    removeThread: (id) => void dropThread.run(id),
    orderThreads: (ids) => store.transaction(() => ids.forEach((id, index) => placeThread.run(index, id))),
  }
}
