import {
  type KeyboardEvent,
  type Ref,
  useEffect,
  useEffectEvent,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { isComposing } from '../../frame/util/isComposing.ts'
import { t } from '../../frame/text/t.ts'
import { hasWords } from '../../runtime/values/segments.ts'
import type { ComposerInputHandle } from '../types.ts'
import type { TriggerMatch } from './caret.ts'
import { ChipSlots } from './ChipSlots.tsx'
import { type ComposerEditor, createComposerEditor } from './createComposerEditor.ts'
import type { HistoryDirection } from './createComposerUndoHistory.ts'
import { chipBeforeCaret, listenToEditor } from './listenToEditor.ts'
import { asksForFile, type MentionCandidates, type MentionResult } from './mentions/buildMentionResults.ts'
import { insertMentionResult } from './mentions/insertMentionResult.ts'
import { MentionPopoverList } from './mentions/MentionPopoverList.tsx'
import { useMentionResults } from './mentions/useMentionResults.ts'
import { pasteWithChips } from './chipClipboard.ts'
import { commandLetter } from '../../contracts/helpers/commandLetter.ts'

export type ComposerInputProps = MentionCandidates & {
  ref?: Ref<ComposerInputHandle>
  autoFocus?: boolean
  compact?: boolean
  disabled?: boolean
  placeholder?: string
  ariaLabel?: string
  ariaDescribedBy?: string
  /** The folder in which "@" searches for files. */
  projectLocation?: ProjectLocation
  projectId?: string
  submitOnEnter?: boolean
  /** Whether there are attachments, which can be sent without any text. */
  hasAttachments?: boolean
  slashCommands?: readonly SlashCommandEntry[]
  /**
   * The ids of the command list and its active row, for screen readers. The parent component renders that
   * list.
   */
  commandListId?: string
  commandActiveDescendant?: string
  popoverPortalContainer?: Element | null
  onTextChange: (text: string) => void
  /** Must clear the editor itself if the message is sent. */
  onSubmit: (segments: PromptSegment[]) => void
  onPasteFiles?: (files: readonly File[]) => void
  /** Called when a mention needs an MCP server that isn't enabled yet. */
  onMcpMentionSelect?: (serverId: string) => void
  onSlashCommandChange?: (query: string | undefined) => void
  /** Returns true if the key was handled. */
  onInterceptKey?: (event: KeyboardEvent) => boolean
}

/** The prompt field for threads and drafts: text, with chips for what it refers to. */
export function ComposerInput({ ref, ...props }: ComposerInputProps) {
  const { autoFocus, disabled = false, placeholder, submitOnEnter = true } = props
  const { editor, rootRef, editorRef, mention, closeMention } = useComposerEditor(props)
  const [hasFocus, setHasFocus] = useState(false)
  const list = useMentionResults(mention?.query, props)
  const isMentioning = mention !== undefined && hasFocus
  const isListShown = isMentioning && list.results.length > 0
  const isPopoverShown = isListShown || (isMentioning && list.error !== undefined)
  const listId = useId()
  /** The query for which the user pressed Enter or Tab before its results had loaded. */
  const awaitedQuery = useRef<string>(undefined)
  /**
   * The time at which Enter last confirmed IME input. Some browsers send that Enter again as a normal key
   * press, which must be ignored.
   */
  const composingEnterAt = useRef<number>(undefined)

  useImperativeHandle(ref, () => editorRef.current?.handle as ComposerInputHandle, [editorRef])

  useEffect(() => {
    if (autoFocus) editorRef.current?.handle.focus()
  }, [autoFocus, editorRef])

  function choose(result: MentionResult): void {
    if (editor) for (const id of insertMentionResult(editor, result)) props.onMcpMentionSelect?.(id)
  }

  const chooseAwaited = useEffectEvent(() => {
    const [first] = list.results
    const isWanted = mention !== undefined && mention.query === awaitedQuery.current
    awaitedQuery.current = undefined
    if (first && isWanted) choose(first)
  })
  useEffect(() => {
    if (!list.isPending) chooseAwaited()
  }, [list.isPending])

  /**
   * Chooses the active result. During a file search, the first row may still be an old result or a less
   * relevant thread, so waits for the new results then.
   */
  function chooseByKey(active: MentionResult): void {
    const query = mention?.query ?? ''
    const isFile = active.type === 'file' || active.type === 'directory' || asksForFile(query)
    const isThreadAbout =
      active.type === 'thread' && !active.name.toLowerCase().startsWith(query.toLowerCase())
    if ((isFile || isThreadAbout) && list.isPending && list.activeIndex === 0) awaitedQuery.current = query
    else choose(active)
  }

  function handleMentionKey({ key, shiftKey }: KeyboardEvent): boolean {
    const active = list.results[list.activeIndex]
    if (key === 'Escape') closeMention()
    else if (!active) return false
    else if (key === 'ArrowDown' || key === 'ArrowUp') list.step(key === 'ArrowDown' ? 1 : -1)
    else if ((key === 'Enter' || key === 'Tab') && !shiftKey) chooseByKey(active)
    else return false
    return true
  }

  function handleKeyDown(event: KeyboardEvent): void {
    if (!editor || disabled || event.target !== editor.root) return
    const isEnter = event.key === 'Enter'
    // oxlint-disable-next-line typescript/no-deprecated -- some browsers have no other sign of a composition
    if (isComposing(event)) {
      if (isEnter) composingEnterAt.current = event.timeStamp || undefined
      return
    }
    if (isEnter && event.timeStamp === composingEnterAt.current) return event.preventDefault()
    composingEnterAt.current = undefined

    const direction = historyChord(event)
    if (direction) {
      event.preventDefault()
      return editor.history.apply(direction)
    }

    const hostComesFirst = isEnter && (event.ctrlKey || event.metaKey)
    if (hostComesFirst && props.onInterceptKey?.(event)) return
    if (isPopoverShown && handleMentionKey(event)) {
      event.preventDefault()
      // Escape must only close the list of mentions, not the panel or dialog around the composer.
      return event.stopPropagation()
    }
    if (!hostComesFirst && props.onInterceptKey?.(event)) return

    if (isEnter && submitOnEnter && !event.shiftKey) {
      event.preventDefault()
      const segments = editor.handle.serializeSegments()
      if (props.hasAttachments || hasWords(segments)) props.onSubmit(segments)
    } else if (event.key === 'Backspace') {
      const chip = chipBeforeCaret(editor.root)
      if (!chip) return
      event.preventDefault()
      editor.edit(() => chip.remove())
    }
  }

  return (
    <div className="relative min-w-0">
      <div
        ref={rootRef}
        role="textbox"
        tabIndex={0}
        contentEditable={!disabled}
        enterKeyHint={submitOnEnter ? 'send' : 'enter'}
        aria-multiline
        aria-label={props.ariaLabel ?? t('Message')}
        aria-disabled={disabled || undefined}
        aria-placeholder={placeholder}
        aria-describedby={props.ariaDescribedBy}
        aria-controls={isListShown ? listId : props.commandListId}
        aria-activedescendant={
          isListShown ? `${listId}-option-${list.activeIndex}` : props.commandActiveDescendant
        }
        data-placeholder={placeholder}
        className={`quorvane-mention-input ${props.compact ? 'quorvane-mention-input--compact' : ''}`}
        onKeyDown={handleKeyDown}
        onFocus={() => setHasFocus(true)}
        onBlur={() => setHasFocus(false)}
      />
      {editor && <ChipSlots root={editor.root} />}
      {editor && isPopoverShown && (
        <MentionPopoverList
          listId={listId}
          results={list.results}
          error={list.error}
          activeIndex={list.activeIndex}
          editorElement={editor.root}
          triggerRange={mention.range}
          portalContainer={props.popoverPortalContainer}
          onSelect={choose}
          onActiveIndexChange={list.setActiveIndex}
        />
      )}
    </div>
  )
}

function useComposerEditor(props: Omit<ComposerInputProps, 'ref'>) {
  const rootRef = useRef<HTMLDivElement>(null)
  // The same object as `editor`, but set earlier: parent components restore their draft in their first
  // effects, before the state is updated.
  const editorRef = useRef<ComposerEditor>(undefined)
  const [editor, setEditor] = useState<ComposerEditor>()
  const [mention, setMention] = useState<TriggerMatch>()
  const latest = useEffectEvent(() => props)

  useLayoutEffect(() => {
    if (!rootRef.current) return undefined
    const created = createComposerEditor(rootRef.current, {
      onTextChange: (text) => latest().onTextChange(text),
      onMentionChange: setMention,
      onSlashQueryChange: (query) => latest().onSlashCommandChange?.(query),
    })
    const listening = new AbortController()
    listenToEditor(
      created,
      {
        insertForeignText(text) {
          const { slashCommands = [], onMcpMentionSelect } = latest()
          for (const id of pasteWithChips(created, text, slashCommands, latest())) onMcpMentionSelect?.(id)
        },
        takeFiles(files) {
          const { onPasteFiles } = latest()
          onPasteFiles?.(files)
          return onPasteFiles !== undefined
        },
      },
      listening.signal,
    )
    editorRef.current = created
    setEditor(created)
    return () => {
      listening.abort()
      created.history.reset()
    }
  }, [])

  return { editor, rootRef, editorRef, mention, closeMention: () => setMention(undefined) }
}

function historyChord(event: KeyboardEvent): HistoryDirection | undefined {
  const { ctrlKey, metaKey, altKey, shiftKey } = event
  if (altKey || !(ctrlKey || metaKey)) return undefined
  const letter = commandLetter(event)
  if (letter === 'z') return shiftKey ? 'redo' : 'undo'
  return letter === 'y' && ctrlKey && !shiftKey ? 'redo' : undefined
}
