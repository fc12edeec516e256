/*
 * Writes directly to the database file through the catalog, without going through a host. Projects
 * are saved first, then threads are spread over them in turn, and the store is closed at the end.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { createCatalog } from '../store/catalog.ts'
import { openStore } from '../store/openStore.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'

/** Adds many projects and threads to a data folder that no host is using. */
export function fillCatalog(
  folder: string,
  { projects, threads }: { projects: number; threads: number },
): void {
  const store = openStore(join(folder, 'quorvane.sqlite'))
  const catalog = createCatalog(store)
  const time = new Date().toISOString()
  // One transaction covers all rows, so SQLite doesn't have to commit each of them separately.
  store.transaction(() => {
    for (let index = 0; index < projects; index += 1) {
      const location = { kind: 'posix' as const, path: `/projects/${index}` }
      catalog.saveProject({ id: `p${index}`, name: `Project ${index}`, location, createdAt: time })
    }
    // With 3 projects, thread 4 belongs to `p1`. Threads need at least one project, because the
    // remainder of a division by 0 is `NaN`.
    for (let index = 0; index < threads; index += 1)
      catalog.saveThread(threadOf(index, `p${index % projects}`, time))
  })
  store.close()
}

function threadOf(index: number, projectId: string, time: string): Thread {
  // Six threads in a row cover every mix of the two statuses with archived or not: 0 is idle and
  // archived, 3 is idle and not archived.
  return {
    id: randomUUID(),
    projectId,
    title: `Thread ${index}`,
    agentKind: 'claude',
    config: { model: 'large', effort: 'high', mode: 'agent', approvalPolicy: 'ask' },
    status: index % 3 === 0 ? 'idle' : 'inactive',
    attention: 'none',
    canResumeWithConfig: true,
    archived: index % 2 === 0,
    done: false,
    starred: false,
    presentationMode: 'gui',
    createdAt: time,
    updatedAt: time,
    sessionRef: { providerSessionId: randomUUID(), discoveredAt: time },
  }
}
