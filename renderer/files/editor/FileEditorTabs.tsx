/*
 * Shows a tab for each path in the store's list and marks the active, preview and unsaved ones.
 * Clicks and keys don't change anything here directly: they call store actions or closeEditorTab,
 * and the tabs render again from the new state. The list handles the arrow keys for all tabs,
 * while each tab handles its own activation, pinning, closing and dragging.
 */
import { X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef } from 'react'
import { handleActivationKey } from '../../frame/controls/handleActivationKey.ts'
import { msg, t } from '../../frame/text/t.ts'
import { pathBasename } from '../../frame/util/paths.ts'
import { bufferAt } from '../../state/files/editorSession.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { FileIcon } from '../../frame/fileIcons/FileIcon.tsx'
import { useAreaSortable } from '../../shell/drag/useDragMember.ts'
import { closeEditorTab } from './unsavedChanges.ts'

export function FileEditorTabs() {
  const tabs = useFileEditorStore((state) => state.tabs)
  // Arrow keys bubble up from the focused tab to the list. currentTarget is taken out of the event
  // at once, because React resets it after the handler and the callback below runs later.
  function cycle({ key, currentTarget }: KeyboardEvent) {
    if (key !== 'ArrowLeft' && key !== 'ArrowRight') return
    useFileEditorStore.getState().cycleTab(key === 'ArrowLeft' ? 'previous' : 'next')
    // The newly active tab gets aria-selected only when React has rendered the change, so the
    // focus moves in the next frame.
    requestAnimationFrame(() => currentTarget.querySelector<HTMLElement>('[aria-selected="true"]')?.focus())
  }
  return (
    <div
      role="tablist"
      tabIndex={-1}
      aria-label={t(msg('Open files', 'those that are open'))}
      className="quorvane-content-over-drag-region flex min-w-0 flex-1 [scrollbar-width:none] items-center gap-0.5 overflow-x-auto outline-none"
      onWheel={({ currentTarget, deltaY }) => void (currentTarget.scrollLeft += deltaY)}
      onKeyDown={cycle}
    >
      {tabs.map((path, index) => (
        <FileEditorTab key={path} path={path} index={index} />
      ))}
    </div>
  )
}

function FileEditorTab({ path, index }: { path: string; index: number }) {
  // Each selector returns a plain value for this path. Typing in a file that is already unsaved
  // therefore doesn't render its tab again, and activating a tab affects only the two tabs that
  // change.
  const isActive = useFileEditorStore((state) => state.activePath === path)
  const isPreview = useFileEditorStore((state) => state.previewTab === path)
  const isDirty = useFileEditorStore((state) => bufferAt(state.buffers, path)?.isDirty)
  const tab = useRef<HTMLDivElement>(null)
  // The type and the accepted type are the same, so tabs are sorted only among themselves.
  const { ref } = useAreaSortable({
    id: `editor-tab:${path}`,
    index,
    type: 'editor-tab',
    accept: 'editor-tab',
    group: 'editor-tabs',
    data: { type: 'editor-tab', path },
  })
  // The element is needed both for scrolling and for sorting, so the tab keeps its own ref and
  // passes the element on here.
  useLayoutEffect(() => ref(tab.current), [ref])
  // This also runs on mount, so a file opened at the end of a long list becomes visible. With
  // 'nearest', a tab that is already in view doesn't move.
  useEffect(() => {
    if (isActive) tab.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [isActive])

  const { setActivePath, pinTab } = useFileEditorStore.getState()
  const name = pathBasename(path)
  // Only the active tab has the tabIndex 0, so the Tab key stops once in the list and the arrow
  // keys do the rest.
  return (
    <div
      ref={tab}
      role="tab"
      title={path}
      tabIndex={isActive ? 0 : -1}
      aria-selected={isActive}
      className="group flex h-(--control-height-sm) max-w-56 shrink-0 items-center gap-1.5 rounded-md pr-0.5 pl-2 text-xs text-muted ring-focus outline-none select-none ring-inset hover:bg-default-soft focus-visible:ring-2 aria-selected:bg-default-soft-hover aria-selected:text-foreground"
      onClick={() => setActivePath(path)}
      onDoubleClick={() => pinTab(path)}
      onKeyDown={(event) =>
        event.key === 'Delete'
          ? void closeEditorTab(path)
          : handleActivationKey(event, () => setActivePath(path))
      }
    >
      <FileIcon path={path} className="size-3.5" />
      <span className={`truncate pr-px ${isPreview ? 'italic' : ''}`}>{isDirty ? `${name} *` : name}</span>
      {/* This isn't a button, because a tab can't contain one. Keyboard users close the tab with Delete. */}
      <span
        aria-hidden
        title={t('Close {name}', { name })}
        className="grid size-5 shrink-0 place-items-center rounded-sm opacity-0 group-hover:opacity-100 group-aria-selected:opacity-100 hover:bg-default-soft-hover pointer-coarse:opacity-100"
        onPointerDownCapture={(event) => event.stopPropagation()}
        onClick={(event) => {
          // Without this, the click would also reach the tab's own handler and activate the file
          // that is being closed.
          event.stopPropagation()
          void closeEditorTab(path)
        }}
      >
        <X className="size-3" />
      </span>
    </div>
  )
}
