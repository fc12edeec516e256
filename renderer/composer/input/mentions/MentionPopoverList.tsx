/*
 * Shows the "@" results and a failed file search in a popover next to the typed text. A layout
 * effect measures the trigger range, so the first render returns nothing and the next one has a
 * position before the browser paints. Rows keep the order of `results`, because the suggestion
 * list reports a selection as an index, which is looked up in `results` again. The active index
 * belongs to the caller, and the popover only passes changes on.
 */
import { MessageSquareText, Server, Users } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { shallow } from 'zustand/shallow'
import { PluginIcon } from '../../../extensions/plugins/PluginIcon.tsx'
import { FileIcon } from '../../../frame/fileIcons/FileIcon.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import { SuggestionList } from '../SuggestionList.tsx'
import type { MentionResult } from './buildMentionResults.ts'
import { type MentionPopoverPlacement, mentionPopoverPlacement } from './mentionPopoverPlacement.ts'

type Props = {
  listId: string
  results: readonly MentionResult[]
  /** Why the file search failed. */
  error: unknown
  activeIndex: number
  editorElement: HTMLElement
  /**
   * The effect that measures depends on the identity of this object. A new range measures again
   * and replaces all listeners, so pass the same one while the trigger stays the same.
   */
  triggerRange: Range
  portalContainer?: Element | null
  onSelect: (result: MentionResult) => void
  onActiveIndexChange: (index: number) => void
}

/**
 * Files and directories share a heading, so they look like one section although their types
 * differ. The messages are translated during rendering, not when the module loads.
 */
const SECTIONS: Record<MentionResult['type'], Message> = {
  plugin: msg('Plugins'),
  mcp: msg('MCP servers'),
  crew: msg('Crew'),
  thread: msg('Threads'),
  file: msg('Files'),
  directory: msg('Files'),
}

export function MentionPopoverList({
  listId,
  results,
  error,
  activeIndex,
  editorElement,
  triggerRange,
  ...props
}: Props) {
  const place = usePlacement(editorElement, triggerRange)
  if (!place) return null

  // The key contains the type, because a plugin and an MCP server could have the same id.
  const rows = results.map((result) => ({
    key: `${result.type}:${result.path}`,
    section: t(SECTIONS[result.type]),
    content: (
      <>
        <span className="menu-row__icon">{resultIcon(result)}</span>
        <span className="quorvane-mention-popover__label">{result.name}</span>
        {result.detail && <span className="quorvane-mention-popover__detail">{result.detail}</span>}
      </>
    ),
  }))
  return createPortal(
    <div
      // An open dialog makes everything outside of it inert, except for elements with this attribute.
      data-react-aria-top-layer
      className="quorvane-mention-popover fixed z-(--z-index-overlay) flex w-120 max-w-[calc(100vw-16px)] flex-col"
      style={{
        left: place.left,
        top: place.top,
        translate: place.placement === 'above' ? '0 -100%' : undefined,
        maxHeight: place.maxHeight,
      }}
    >
      {rows.length > 0 && (
        <SuggestionList
          id={listId}
          label={t('Mentions')}
          rows={rows}
          activeIndex={activeIndex}
          onSelect={(index) => results[index] && props.onSelect(results[index])}
          onActiveIndexChange={props.onActiveIndexChange}
        />
      )}
      {error !== undefined && (
        <p
          role="alert"
          data-keep-clear-of-toasts
          className="shrink-0 px-3 py-2 text-sm wrap-anywhere text-danger"
        >
          {translateErrorMessage(error)}
        </p>
      )}
    </div>,
    props.portalContainer ?? document.body,
  )
}

function resultIcon(result: MentionResult): ReactNode {
  switch (result.type) {
    case 'plugin':
      return <PluginIcon pluginId={result.path} className="size-full" />
    case 'mcp':
      return result.icon ?? <Server />
    case 'crew':
      return <Users />
    case 'thread':
      return <MessageSquareText />
    case 'file':
    case 'directory':
      // The icon gets the name instead of the whole path, which is enough to tell the file type.
      return <FileIcon path={result.name} isFolder={result.type === 'directory'} />
  }
}

function usePlacement(editor: HTMLElement, range: Range): MentionPopoverPlacement | undefined {
  const [place, setPlace] = useState<MentionPopoverPlacement>()
  useLayoutEffect(() => {
    const measure = () => {
      const next = mentionPopoverPlacement(range.getBoundingClientRect(), {
        width: innerWidth,
        height: innerHeight,
      })
      // Scrolling measures very often. Keeping the former object if all four values are equal
      // avoids a render each time.
      setPlace((last) => (shallow(last, next) ? last : next))
    }
    measure()
    const listening = new AbortController()
    const { signal } = listening
    // Typing can make the editor grow and move the text without any scroll or window resize.
    const observer = new ResizeObserver(measure)
    observer.observe(editor)
    // A position measured while a dialog is still being animated can be off, so measure again at
    // the end.
    editor.closest('.modal__container')?.addEventListener('animationend', measure, { signal })
    addEventListener('resize', measure, { signal })
    // Scroll events of nested elements don't bubble, so only a capturing listener on the document
    // notices them.
    document.addEventListener('scroll', measure, { signal, capture: true, passive: true })
    return () => {
      listening.abort()
      observer.disconnect()
    }
  }, [editor, range])
  return place
}
