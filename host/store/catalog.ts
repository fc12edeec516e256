import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { Store } from './openStore.ts'

/** The stored projects and threads, in the user's order. */
export type Catalog = {
  projects(): Project[]
  project(id: string): Project | undefined
  /** Saves a project. A new one is added at the end of the list. */
  saveProject(project: Project): void
  removeProject(id: string): void
  /** Reorders the given projects among themselves. All others keep their positions. */
  orderProjects(ids: readonly string[]): void

  threads(): Thread[]
  threadsOf(projectId: string): Thread[]
  thread(id: string): Thread | undefined
  /** Saves a thread. A new one is added at the start of the list. */
  saveThread(thread: Thread): void
  removeThread(id: string): void
  orderThreads(ids: readonly string[]): void
}

export function createCatalog(store: Store): Catalog {
  const projects = recordTable<Project>(store, 'projects', 'max(position) + 1')
  const threads = recordTable<Thread>(store, 'threads', 'min(position) - 1')
  return {
    projects: projects.all,
    project: projects.get,
    saveProject: projects.save,
    removeProject: projects.remove,
    orderProjects: projects.order,
    threads: threads.all,
    threadsOf: (projectId) =>
      store
        .prepare('SELECT record FROM threads WHERE project_id = ? ORDER BY position')
        .all<{ record: string }>(projectId)
        .map(({ record }) => JSON.parse(record) as Thread),
    thread: threads.get,
    saveThread: threads.save,
    removeThread: threads.remove,
    orderThreads: threads.order,
  }
}

function recordTable<T extends { id: string }>(store: Store, table: 'projects' | 'threads', place: string) {
  type Row = { record: string }
  const all = store.prepare(`SELECT record FROM ${table} ORDER BY position`)
  const get = store.prepare(`SELECT record FROM ${table} WHERE id = ?`)
  const update = store.prepare(`UPDATE ${table} SET record = ? WHERE id = ?`)
  const insert = store.prepare(
    `INSERT INTO ${table} (record, id, position) VALUES (?, ?, (SELECT coalesce(${place}, 0) FROM ${table}))`,
  )
  const remove = store.prepare(`DELETE FROM ${table} WHERE id = ?`)
  const positionOf = store.prepare(`SELECT position FROM ${table} WHERE id = ?`)
  const setPosition = store.prepare(`UPDATE ${table} SET position = ? WHERE id = ?`)
  return {
    all: () => all.all<Row>().map(({ record }) => JSON.parse(record) as T),
    get(id: string) {
      const row = get.get<Row>(id)
      return row && (JSON.parse(row.record) as T)
    },
    save(record: T) {
      const text = JSON.stringify(record)
      if (Number(update.run(text, record.id).changes) === 0) insert.run(text, record.id)
    },
    remove: (id: string) => void remove.run(id),
    order: (ids: readonly string[]) =>
      store.transaction(() => {
        const known = ids.flatMap((id) => {
          const row = positionOf.get<{ position: number }>(id)
          return row ? [{ id, position: row.position }] : []
        })
        const places = known.map(({ position }) => position).sort((a, b) => a - b)
        known.forEach(({ id }, index) => setPosition.run(places[index]!, id))
      }),
  }
}
