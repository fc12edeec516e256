import { useSortable } from '@dnd-kit/react/sortable'
import { Pencil, Square, SquareCheck, SquarePen, Trash2 } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import type { ProjectTodo } from '../../contracts/records/projects/projectNotes.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { InlineRenameField } from '../../frame/controls/InlineRenameField.tsx'
import type { ContextMenuItem } from '../../frame/controls/menu/contextMenuEntry.ts'
import { ResponsiveContextMenuTrigger } from '../../frame/controls/menu/ResponsiveContextMenuTrigger.tsx'
import { t } from '../../frame/text/t.ts'
import { offerUndo } from '../../frame/toast/offerUndo.ts'
import { seedComposerFromNote } from './seedComposerFromNote.ts'
import { useProjectNotesStore } from './useProjectNotesStore.ts'

/**
 * Hides a button until the row is hovered or the button has keyboard focus. Coarse pointers can't
 * hover, so there the buttons are removed, and the context menu offers the same actions.
 */
const ON_HOVER = 'opacity-0 group-hover:opacity-100 focus-visible:opacity-100 pointer-coarse:hidden'

export function TodoRow({ todo, index, projectId }: { todo: ProjectTodo; index: number; projectId: string }) {
  const { id, text, done } = todo
  const [isRenaming, setRenaming] = useState(false)
  // Dragging is off during a rename, so that using the pointer or keys in the text field can't
  // move the row. The group contains the project ID, which keeps the lists of different projects
  // apart.
  const { ref, handleRef, isDragging } = useSortable({
    id: `todo:${id}`,
    index,
    group: `todos:${projectId}`,
    disabled: isRenaming,
  })
  const { toggleTodo, updateTodoText, removeTodo, restoreTodo } = useProjectNotesStore.getState()
  // The keys must match the IDs in `menu`, because the menu reports the chosen ID and the row
  // looks it up here. An ID without an entry does nothing.
  const actions: Record<string, () => void> = {
    rename: () => setRenaming(true),
    thread: () => seedComposerFromNote(projectId, text),
    delete() {
      removeTodo(projectId, id)
      offerUndo(t('The todo was deleted.'), () => restoreTodo(projectId, todo, index))
    },
  }
  const menu: ContextMenuItem[] = [
    { id: 'rename', label: t('Rename'), icon: <Pencil /> },
    { id: 'thread', label: t('New thread'), icon: <SquarePen /> },
    { id: 'delete', label: t('Delete'), icon: <Trash2 />, variant: 'danger' },
  ]
  function handleKeyDown(event: KeyboardEvent) {
    // Enter and F2 start a rename, but not during a drag, where a key press must not swap the
    // handle for a text field. Other keys, such as Space, pass through untouched.
    if (isDragging || (event.key !== 'Enter' && event.key !== 'F2')) return
    event.preventDefault()
    setRenaming(true)
  }
  return (
    <li ref={ref} className="group rounded-md hover:bg-row-hover">
      <ResponsiveContextMenuTrigger label={text} items={menu} onAction={(action) => actions[action]?.()}>
        <div className="flex h-row items-center gap-1 px-0.5 text-sm">
          <IconButton
            size="sm"
            label={t(done ? 'Mark as not done' : 'Mark as done')}
            onPress={() => toggleTodo(projectId, id)}
          >
            {done ? <SquareCheck className="size-4 text-accent" /> : <Square className="size-4" />}
          </IconButton>
          {isRenaming ? (
            <InlineRenameField
              initialValue={text}
              onCancel={() => setRenaming(false)}
              onCommit={(renamed) => {
                setRenaming(false)
                updateTodoText(projectId, id, renamed)
              }}
            />
          ) : (
            <button
              ref={handleRef}
              type="button"
              title={t('Double-click to rename, drag to reorder')}
              aria-keyshortcuts="Space"
              className={`h-full min-w-0 flex-1 truncate rounded-sm text-start ring-focus outline-none ring-inset focus-visible:ring-2 ${done ? 'text-muted line-through' : ''}`}
              onDoubleClick={actions.rename}
              onKeyDown={handleKeyDown}
            >
              {text}
            </button>
          )}
          <IconButton
            size="sm"
            label={t('New thread from this todo')}
            className={ON_HOVER}
            onPress={actions.thread}
          >
            <SquarePen />
          </IconButton>
          <IconButton
            size="sm"
            label={t('Delete todo')}
            className={`${ON_HOVER} hover:text-danger`}
            onPress={actions.delete}
          >
            <Trash2 />
          </IconButton>
        </div>
      </ResponsiveContextMenuTrigger>
    </li>
  )
}
