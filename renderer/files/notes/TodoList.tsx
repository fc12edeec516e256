import { isSortable } from '@dnd-kit/react/sortable'
import { Plus, Square, SquareCheck } from 'lucide-react'
import type { FocusEvent, FormEvent } from 'react'
import { text as textSchema } from '../../contracts/kit.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { SECTION_HEADER_LABEL_CLASS } from '../../shell/chrome/chromeClasses.ts'
import { DragProvider } from '../../shell/drag/DragProvider.tsx'
import { createTypedForm } from '../../state/persistence/createTypedForm.ts'
import { TodoRow } from './TodoRow.tsx'
import { useProjectNotesStore } from './useProjectNotesStore.ts'

/** How long a phone takes to open its keyboard. */
const KEYBOARD_MS = 250

const typedTodo = createTypedForm('todo', textSchema)

export function TodoList({ projectId, isReadOnly }: { projectId: string; isReadOnly: boolean }) {
  // The fallback stays outside the selector. Inside it, each call would return a new array, which
  // the store's hook would take for a change.
  const todos = useProjectNotesStore(({ byProject }) => byProject[projectId]?.todos) ?? []
  // The unfinished text is kept under the project's ID, so each project has its own.
  const [text, setText] = typedTodo.useTyped(projectId, '')
  const { addTodo, moveTodo } = useProjectNotesStore.getState()
  const remaining = todos.filter(({ done }) => !done).length

  // Without `preventDefault`, the browser would submit the form itself and load a page. The text
  // is passed on as typed, including outer spaces. The `trim` below only decides whether the
  // button is disabled.
  function add(event: FormEvent) {
    event.preventDefault()
    addTodo(projectId, text)
    setText('')
  }
  return (
    <div className="flex h-full flex-col" data-keep-clear-of-toasts="">
      <div className="flex h-row shrink-0 items-center gap-2 px-3">
        <h3 className={SECTION_HEADER_LABEL_CLASS}>{t('Todos')}</h3>
        {todos.length > 0 && (
          <span className="text-xs text-muted tabular-nums">{t('{remaining} open', { remaining })}</span>
        )}
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-1.5 pb-2" onFocus={bringFieldIntoView}>
        {isReadOnly ? (
          <ul>
            {todos.map(({ id, text: written, done }) => (
              <li key={id} className="flex h-row items-center gap-2 px-1.5 text-sm">
                {done ? (
                  <SquareCheck role="img" aria-label={t('Done')} className="size-4 shrink-0 text-accent" />
                ) : (
                  <Square aria-hidden className="size-4 shrink-0" />
                )}
                <span className={`truncate ${done ? 'text-muted line-through' : ''}`}>{written}</span>
              </li>
            ))}
          </ul>
        ) : (
          <>
            <DragProvider
              onDragEnd={({ canceled, operation: { source } }) => {
                if (!canceled && isSortable(source) && source.index !== source.initialIndex)
                  moveTodo(projectId, source.initialIndex, source.index)
              }}
            >
              <ul>
                {todos.map((todo, index) => (
                  <TodoRow key={todo.id} todo={todo} index={index} projectId={projectId} />
                ))}
              </ul>
            </DragProvider>
            <form
              className="flex h-row items-center gap-2 rounded-md pr-0.5 pl-1.5 focus-within:bg-row-hover"
              onSubmit={add}
            >
              <Plus aria-hidden className="size-4 shrink-0 text-muted" />
              <input
                aria-label={t('New todo')}
                placeholder={t('Add a todo…')}
                enterKeyHint="done"
                className="h-full min-w-0 flex-1 bg-transparent text-sm outline-none placeholder:text-muted"
                value={text}
                onChange={(event) => setText(event.target.value)}
              />
              <IconButton size="sm" type="submit" label={t('Add todo')} isDisabled={text.trim() === ''}>
                <Plus />
              </IconButton>
            </form>
          </>
        )}
      </div>
    </div>
  )
}

/**
 * React's focus events bubble, so one handler on the scroll area serves the inputs inside it,
 * while focus on a button is ignored. Scrolling waits for the keyboard, because the visible area
 * is smaller once it is open.
 */
function bringFieldIntoView({ target }: FocusEvent): void {
  if (target instanceof HTMLInputElement)
    setTimeout(() => target.scrollIntoView({ block: 'center', behavior: 'smooth' }), KEYBOARD_MS)
}
