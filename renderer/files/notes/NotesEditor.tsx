import { Placeholder } from '@tiptap/extensions'
import { type Content, type Editor, EditorContent, useEditor, useEditorState } from '@tiptap/react'
import { BubbleMenu } from '@tiptap/react/menus'
import { StarterKit } from '@tiptap/starter-kit'
import { Bold, Italic, SquarePen } from 'lucide-react'
import { type PointerEvent, useEffect, useRef, useState } from 'react'
import type { ProjectNotes } from '../../contracts/records/projects/projectNotes.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import './notesEditor.css'
import { seedComposerFromNote } from './seedComposerFromNote.ts'
import { useProjectNotesStore } from './useProjectNotesStore.ts'

/**
 * Shows the menu for selected text below the selection. Above it, the menu could cover the panel's buttons.
 */
const BELOW = { placement: 'bottom' } as const

/**
 * Whether to link a text automatically. Requires a scheme, because file names such as `README.md` and
 * `main.rs` look like domains.
 */
const isWebAddress = (text: string) => /^https?:\/\//i.test(text)

/**
 * Edits a project's notes. Once the editor is open, only changes from other windows are copied from the store
 * into it.
 */
export function NotesEditor({ projectId, isReadOnly }: { projectId: string; isReadOnly: boolean }) {
  const isCompact = useCompactLayout()
  const [options] = useState(() => ({
    content: useProjectNotesStore.getState().byProject[projectId]?.doc as Content,
    extensions: [
      StarterKit.configure({ link: { shouldAutoLink: isWebAddress } }),
      Placeholder.configure({ placeholder: t('Write notes for this project…') }),
    ],
    editorProps: {
      attributes: {
        class: 'quorvane-notes',
        role: 'textbox',
        'aria-multiline': 'true',
        'aria-label': t('Notes'),
      },
    },
  }))
  const written = useRef(options.content as ProjectNotes['doc'])
  const editor = useEditor({
    ...options,
    editable: !isReadOnly,
    onUpdate({ editor: changed }) {
      // The editor's objects may have members that are undefined, but stored notes can't. Converting to JSON
      // and back removes these members.
      written.current = changed.isEmpty
        ? null
        : (JSON.parse(JSON.stringify(changed.getJSON())) as ProjectNotes['doc'])
      useProjectNotesStore.getState().setDoc(projectId, written.current)
    },
  })
  // `useEditor` applies no later change of `editable`, but the permissions can change when the device is
  // paired again.
  useEffect(() => editor.setEditable(!isReadOnly, false), [editor, isReadOnly])
  const doc = useProjectNotesStore(({ byProject }) => byProject[projectId]?.doc)
  useEffect(() => {
    if (doc === undefined || doc === written.current) return
    written.current = doc
    showOthersText(editor, doc)
  }, [doc, editor])

  function handlePointerDown(event: PointerEvent) {
    if (event.pointerType === 'mouse') {
      if (event.target !== event.currentTarget) return
      event.preventDefault()
      // The editor's focus command waits for the next frame. Focus now, because the user may start to type
      // before that.
      editor.view.focus()
      editor.commands.focus('end')
    } else if (isCompact && !editor.isFocused) {
      focusWithoutScrolling(editor, event)
    }
  }

  return (
    <div
      role="presentation"
      className="h-full cursor-text overflow-y-auto p-3 text-sm"
      onPointerDown={handlePointerDown}
    >
      <EditorContent editor={editor} />
      {!isReadOnly && (
        <BubbleMenu
          editor={editor}
          options={BELOW}
          className="z-30 flex items-center gap-0.5 rounded-panel bg-overlay p-1 shadow-overlay"
        >
          <SelectionActions editor={editor} projectId={projectId} />
        </BubbleMenu>
      )}
    </div>
  )
}

/** Replaces only the changed part, so that the user's cursor stays and they can continue typing. */
function showOthersText(editor: Editor, doc: ProjectNotes['doc']): void {
  const { state, schema, view } = editor
  const next = doc === null ? schema.topNodeType.createAndFill()! : schema.nodeFromJSON(doc)
  const start = state.doc.content.findDiffStart(next.content)
  const end = state.doc.content.findDiffEnd(next.content)
  if (start === null || !end) return
  // If the text contains repetitions, the differences found from its start and from its end can overlap.
  const overlap = Math.max(0, start - Math.min(end.a, end.b))
  view.dispatch(
    state.tr
      .replace(start, end.a + overlap, next.slice(start, end.b + overlap))
      .setMeta('addToHistory', false)
      .setMeta('preventUpdate', true),
  )
}

function SelectionActions({ editor, projectId }: { editor: Editor; projectId: string }) {
  const marks = useEditorState({
    editor,
    selector: () => ({ bold: editor.isActive('bold'), italic: editor.isActive('italic') }),
  })
  function startThread() {
    const { doc, selection } = editor.state
    seedComposerFromNote(projectId, doc.textBetween(selection.from, selection.to, '\n', '\n'))
  }
  return (
    <>
      <IconButton
        size="sm"
        label={t('Bold')}
        isActive={marks.bold}
        preventFocusOnPress
        onPress={() => editor.chain().focus().toggleBold().run()}
      >
        <Bold />
      </IconButton>
      <IconButton
        size="sm"
        label={t('Italic')}
        isActive={marks.italic}
        preventFocusOnPress
        onPress={() => editor.chain().focus().toggleItalic().run()}
      >
        <Italic />
      </IconButton>
      <span className="mx-0.5 h-4 border-l border-separator" />
      <Button
        size="sm"
        variant="ghost"
        aria-label={t('New thread from the selection')}
        preventFocusOnPress
        onPress={startThread}
      >
        <SquarePen />
        {t('New thread')}
      </Button>
    </>
  )
}

/** Focuses the editor without scrolling, because a phone would move the whole page up for its keyboard. */
function focusWithoutScrolling(editor: Editor, event: PointerEvent): void {
  event.preventDefault()
  const place = editor.view.posAtCoords({ left: event.clientX, top: event.clientY })
  editor.commands.focus(place?.pos ?? 'end', { scrollIntoView: false })
  window.scrollTo(0, 0)
  requestAnimationFrame(() => window.scrollTo(0, 0))
}
