/*
 * Draws one result of the palette as an option of the list box. `PaletteRow` picks the form by
 * layout and kind, and each form ends in `PaletteResultRow`, which gets its icon and texts from
 * `describeResult`. On wide layouts, thread rows add a handle for dragging, and commands show
 * their shortcut. A row doesn't decide whether it is active: it reports pointer movement and
 * clicks through callbacks, and gets the outcome back as `isActive`.
 */
import { Ellipsis, GripVertical, type LucideIcon } from 'lucide-react'
import { type ReactNode, type RefObject, useId, useLayoutEffect, useRef, useState } from 'react'
import { ThreadProviderIcon } from '../../agents/icon/ThreadProviderIcon.tsx'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { FileIcon } from '../../frame/fileIcons/FileIcon.tsx'
import { KeyHint } from '../../frame/controls/KeyHint.tsx'
import { t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { settingsSectionLabel } from '../../settings/sectionList.tsx'
import type { ThreadDragSource } from '../drag/dragData.ts'
import { useAreaDraggable } from '../drag/useDragMember.ts'
import { useKeybindingLabel } from '../keys/useKeybindingLabel.ts'
import { HighlightedText } from '../search/HighlightedText.tsx'
import type { PreparedSearchQuery } from '../search/searchMatching.ts'
import { type PaletteResult, SCOPE_LABELS } from './paletteResults.ts'
import { SCOPE_ICONS } from './scopeIcons.ts'
import { projectLabel } from '../../projects/projectLabel.ts'

/**
 * Shared with the input's `aria-activedescendant`, by which screen readers follow the active row
 * while the focus stays in the input.
 */
export const resultRowId = (index: number) => `everything-search-result-${index}`

type Props = {
  result: PaletteResult
  index: number
  query: PreparedSearchQuery
  isActive: boolean
  onHover: (key: string) => void
  onActivate: (result: PaletteResult) => void
}

export function PaletteRow(props: Props) {
  const { result } = props
  const isCompact = useCompactLayout()
  // A compact layout has neither drag handles nor shortcuts, and puts every subtitle below its
  // title.
  if (isCompact) return <PaletteResultRow {...props} isStacked />
  if (result.kind === 'thread') return <PaletteThreadRow {...props} thread={result.thread} />
  return (
    <PaletteResultRow {...props}>
      {'command' in result && <Shortcut commandId={result.command.id} />}
    </PaletteResultRow>
  )
}

function PaletteThreadRow({ thread, ...row }: Props & { thread: Thread }) {
  const element = useRef<HTMLDivElement>(null)
  // Registering a draggable is slow, so it waits for the pointer. Typing stays fast.
  const [wasPointedAt, setWasPointedAt] = useState(false)
  // The empty span keeps the text from running beneath the handle, which lies over the right edge.
  // With Tailwind's default spacing, the span, the gap and the padding take 16 + 10 + 8 = 34
  // pixels, and the handle takes 32.
  return (
    <div ref={element} className="group/row relative" onPointerMove={() => setWasPointedAt(true)}>
      <PaletteResultRow {...row}>
        <span className="w-4" />
      </PaletteResultRow>
      {wasPointedAt && <DragHandle thread={thread} element={element} />}
    </div>
  )
}

/**
 * A handle to drag a row's thread with the pointer. Keyboards can't reach the handle, because a list box
 * can't contain controls, and the focus stays in the input.
 */
function DragHandle({ thread, element }: { thread: Thread; element: RefObject<HTMLElement | null> }) {
  const { id: threadId, projectId, worktreePath } = thread
  // An empty or missing `worktreePath` leaves the key out, instead of storing a value without
  // meaning.
  const data: ThreadDragSource = {
    type: 'thread',
    threadId,
    projectId,
    ...(worktreePath && { worktreePath }),
  }
  // `useId` keeps the id unique among the mounted handles and stable between renders.
  const { ref, handleRef } = useAreaDraggable({
    id: `everything-search:${useId()}`,
    type: 'thread',
    data,
  })
  // Registers the whole row as the dragged element, while the span is only where a drag starts.
  // The row is mounted before its handle, so `element.current` is already set.
  useLayoutEffect(() => ref(element.current), [ref, element])
  return (
    <span
      ref={handleRef}
      aria-hidden
      tabIndex={-1}
      title={t('Drag {title}', { title: thread.title })}
      className="absolute inset-y-0 right-0 grid w-8 cursor-grab touch-none place-items-center text-muted opacity-0 group-hover/row:opacity-100 hover:text-foreground"
    >
      <GripVertical className="size-3.5" />
    </span>
  )
}

function Shortcut({ commandId }: { commandId: string }) {
  // Without a label nothing is rendered, so no empty key hint appears.
  const label = useKeybindingLabel(commandId)
  return label && <KeyHint>{label}</KeyHint>
}

function PaletteResultRow({
  result,
  index,
  query,
  isActive,
  onHover,
  onActivate,
  isStacked = result.kind === 'message',
  children,
}: Props & { isStacked?: boolean; children?: ReactNode }) {
  const { icon, title, subtitle } = describeResult(result)
  const isDone = result.kind === 'thread' && result.thread.done
  // The title of a 'more' row is a fixed label and not something that was searched, so nothing in
  // it is marked. Elsewhere, titles are marked with fuzzy matching and subtitles without it.
  const mark = (text: string, fuzzy: boolean) =>
    result.kind === 'more' ? text : <HighlightedText text={text} query={query} fuzzy={fuzzy} />
  // The index is used twice: in the id for the input, and in `data-search-index`, by which the
  // list scrolls to the active row. Hovering ignores touch, so a finger that scrolls the list
  // doesn't change the active row.
  return (
    <div
      id={resultRowId(index)}
      role="option"
      aria-selected={isActive}
      data-search-index={index}
      className={`flex min-h-row cursor-default items-center gap-2.5 rounded-md px-2 py-1 select-none ${isActive ? 'bg-foreground/7' : ''}`}
      onPointerMove={({ pointerType }) => pointerType !== 'touch' && onHover(result.key)}
      onClick={() => onActivate(result)}
    >
      {icon}
      <span className={`flex min-w-0 flex-1 ${isStacked ? 'flex-col' : 'items-baseline gap-2'}`}>
        <span className={`max-w-full shrink-0 truncate ${isDone ? 'text-muted line-through' : ''}`}>
          {mark(title, true)}
        </span>{' '}
        <span
          className={`min-w-0 text-xs text-muted ${result.kind === 'message' ? 'line-clamp-2 wrap-anywhere' : 'truncate'}`}
        >
          {mark(subtitle, false)}
        </span>
      </span>
      {children}
    </div>
  )
}

const glyph = (Icon: LucideIcon) => <Icon aria-hidden className="size-4 shrink-0 text-muted" />
/**
 * Drops empty parts, so that no separator is left over: 'web', false and 'main' give 'web · main'.
 */
const joined = (...parts: (string | false | null | undefined)[]) => parts.filter(Boolean).join(' · ')

/**
 * There is no default case, so a new kind of result needs its own. Otherwise, the row would fail
 * when it destructures undefined.
 */
function describeResult(result: PaletteResult): { icon: ReactNode; title: string; subtitle: string } {
  switch (result.kind) {
    case 'thread': {
      // The branch is preferred to the path of the worktree. A thread with neither shows only its
      // project.
      const { thread, project } = result
      const icon = <ThreadProviderIcon thread={thread} className="size-4 shrink-0" />
      return {
        icon,
        title: thread.title,
        subtitle: joined(projectLabel(project), thread.worktreeBranch || thread.worktreePath),
      }
    }
    case 'message': {
      // The origin of the message goes into the title, because the excerpt takes up the subtitle.
      const { sourceLabel, projectName, title, archived, excerpt } = result.hit
      return {
        icon: glyph(SCOPE_ICONS.messages),
        title: joined(sourceLabel, projectName, title, archived && t('Archived')),
        subtitle: excerpt,
      }
    }
    case 'command':
    case 'action':
      // The key of the icon is the kind with an 's', as in `command` and `commands`, so these
      // names must change together.
      return { icon: glyph(SCOPE_ICONS[`${result.kind}s`]), title: result.title, subtitle: result.subtitle }
    case 'setting': {
      const { title, snippet } = result
      const section = settingsSectionLabel(result.section)
      // Some results are a whole page of the settings, whose title is the section's name. Don't show that
      // twice.
      return {
        icon: glyph(SCOPE_ICONS.settings),
        title,
        subtitle: joined(section !== title && section, snippet),
      }
    }
    case 'file': {
      // A path that is only the name gives no subtitle, so 'README.md' isn't shown twice. The name
      // 'app.ts' with the path 'src/app.ts' shows both.
      const { name, path } = result.entry
      return {
        icon: <FileIcon path={path} className="size-4 shrink-0" />,
        title: name,
        subtitle: path === name ? '' : path,
      }
    }
    case 'more':
      // The subtitle names the scope to which the palette switches when this row is activated.
      return { icon: glyph(Ellipsis), title: t('Show more'), subtitle: t(SCOPE_LABELS[result.category]) }
  }
}
