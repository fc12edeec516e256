/*
 * Shows a project's notes and to-do list as two resizable panes, and keeps them current while they
 * are open. The outer component reads the notes through the store, repeats this on focus and on a
 * timer, and flushes when it closes. The panes appear only when the store reports the project as
 * ready. Both panes then work on the same store entry, so this code passes them just the project
 * ID and whether they are read-only.
 */
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { ArrowUpDown, TriangleAlert } from 'lucide-react'
import { Suspense, useEffect, useRef, useState } from 'react'
import { readStoredFlag, writeStoredFlag } from '../../contracts/settings/storedValues.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { SplitDivider } from '../../shell/chrome/SplitDivider.tsx'
import { useSplitPercent } from '../../shell/chrome/useSplitPercent.ts'
import { useProject } from '../../state/selectors/records.ts'
import { useProjectNotesStore } from './useProjectNotesStore.ts'

const NotesEditor = createDeferredComponent(async () => (await import('./NotesEditor.tsx')).NotesEditor)
const TodoList = createDeferredComponent(async () => (await import('./TodoList.tsx')).TodoList)

const NOTES_FIRST_KEY = 'xv.notes.notesFirst'
const READ_EVERY_MS = 5000

export function ProjectNotesPanel({ projectId }: { projectId: string }) {
  // Selects a boolean instead of the whole entry, so that typing in the notes doesn't render this
  // component again. A project without an entry counts as not ready.
  const isReady = useProjectNotesStore(({ byProject }) => byProject[projectId]?.status === 'ready')
  useEffect(() => {
    const { refresh, catchUp, flush } = useProjectNotesStore.getState()
    const handleFocus = () => catchUp(projectId)
    refresh(projectId)
    window.addEventListener('focus', handleFocus)
    // No event reports changes to notes, so read them when the window gets the focus. Poll as well, because
    // with two devices side by side, neither window gets the focus again.
    const timer = setInterval(() => document.hidden || catchUp(projectId), READ_EVERY_MS)
    // Runs on unmount and also when `projectId` changes. The closure still holds the previous ID,
    // so the flush goes to the project that is being left.
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', handleFocus)
      flush(projectId)
    }
  }, [projectId])
  // The panes must wait for the ready state, because the notes editor takes its initial content
  // from the store once, on its first render. The same `Suspense` also covers the time in which
  // the two panes' code loads.
  return (
    <Suspense fallback={<CenteredLoader size="md" />}>
      {isReady ? <NotesPanes projectId={projectId} /> : <CenteredLoader size="md" />}
    </Suspense>
  )
}

function NotesPanes({ projectId }: { projectId: string }) {
  const hasConflict = useProjectNotesStore(({ byProject }) => byProject[projectId]?.conflict)
  const [isNotesFirst, setNotesFirst] = useState(() => readStoredFlag(NOTES_FIRST_KEY, true))
  // A reason means read-only, and undefined means that editing is allowed. The same value supplies
  // the text above the panes and the flag for both of them.
  const readOnlyReason = useReadOnlyReason(useProject(projectId)?.remoteServerId)
  const containerRef = useRef<HTMLDivElement>(null)
  const paneRef = useRef<HTMLDivElement>(null)
  const defaultPercent = useCompactLayout() ? 48 : 60
  const split = useSplitPercent({
    storageKey: 'xv.notes.topRatio',
    storesRatio: true,
    orientation: 'column',
    containerRef,
    paneRef,
    defaultPercent,
  })

  /** Swaps the notes and the to-do list. Each keeps its size. */
  function swap() {
    // The percentage belongs to the upper pane, whatever it shows, so it has to be mirrored. With
    // notes above at 60, the to-do list moves up and gets 40, which leaves 60 for the notes below.
    split.commit(100 - split.percent)
    setNotesFirst(!isNotesFirst)
    // `isNotesFirst` still has its old value here, because setting state doesn't change the
    // variable of the current render. Both calls therefore negate the same value.
    writeStoredFlag(NOTES_FIRST_KEY, !isNotesFirst)
  }

  const notes = <NotesEditor key="notes" projectId={projectId} isReadOnly={readOnlyReason !== undefined} />
  const todos = <TodoList key="todos" projectId={projectId} isReadOnly={readOnlyReason !== undefined} />
  // The panes have different parent elements, so React mounts both anew after a swap. The editor
  // then starts from the document in the store, which it updates on each edit.
  const [upper, lower] = isNotesFirst ? [notes, todos] : [todos, notes]
  return (
    <div className="flex size-full min-h-0 flex-col">
      {readOnlyReason && <p className="shrink-0 px-3 pt-2 text-xs text-muted">{readOnlyReason}</p>}
      {hasConflict && (
        <div role="status" className="flex shrink-0 items-center gap-2 bg-warning-soft px-3 py-1.5 text-xs">
          <TriangleAlert aria-hidden className="size-3.5 shrink-0 text-warning" />
          <span className="flex-1">
            {t('These notes were changed elsewhere. Copy what you want to keep, then reload.')}
          </span>
          <Button
            size="sm"
            variant="secondary"
            onPress={() => useProjectNotesStore.getState().refresh(projectId, true)}
          >
            {t('Reload')}
          </Button>
        </div>
      )}
      <div ref={containerRef} className="flex min-h-0 flex-1 flex-col">
        <div ref={paneRef} className="min-h-0 shrink-0 grow-0">
          {upper}
        </div>
        <div className="group relative flex shrink-0 flex-col">
          <SplitDivider split={split} orientation="horizontal" label={t('Resize notes and todos')} />
          <IconButton
            size="sm"
            variant="secondary"
            label={t('Swap notes and todos')}
            className="absolute top-1/2 left-1/2 z-20 -translate-1/2 rounded-full opacity-0 group-hover:opacity-100 focus-visible:opacity-100 pointer-coarse:opacity-100"
            onPress={swap}
          >
            <ArrowUpDown />
          </IconButton>
        </div>
        <div className="min-h-0 flex-1">{lower}</div>
      </div>
    </div>
  )
}
