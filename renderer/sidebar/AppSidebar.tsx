import { useDraggable } from '@dnd-kit/react'
import type { Thread } from '../contracts/records/threads/thread.ts'
import { notBuiltPort } from '../contracts/notBuilt.ts'
import { t } from '../frame/text/t.ts'
import { useAppStore } from '../state/app/store.ts'
import { navigateToThread } from '../threads/actions/navigation/navigateToThread.ts'

const ROW = 'h-row shrink-0 truncate rounded-md px-2 text-left hover:bg-row-hover'

/** A bare list, so that threads and drafts can be opened until the real sidebar stands. */
export const AppSidebar = notBuiltPort('sidebar', function BareList() {
  const { projects, threads, openDraft } = useAppStore()
  return (
    <nav className="flex h-full flex-col overflow-y-auto p-2">
      {projects.map(({ id, name }) => (
        <button key={id} type="button" className={`${ROW} text-muted`} onClick={() => openDraft(id)}>
          {t('New thread in {0}', { 0: name })}
        </button>
      ))}
      {threads.map((thread) => (
        <Row key={thread.id} thread={thread} />
      ))}
    </nav>
  )
})

function Row({ thread: { id, projectId, title } }: { thread: Thread }) {
  const { ref } = useDraggable({ id, type: 'thread', data: { type: 'thread', threadId: id, projectId } })
  return (
    <button ref={ref} type="button" className={ROW} onClick={() => navigateToThread(id)}>
      {title}
    </button>
  )
}
