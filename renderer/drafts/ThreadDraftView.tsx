/*
 * Lays out the draft of a new thread around one composer element. The quick composer returns early
 * with just a project switcher and the composer. Otherwise the view stacks an optional pane
 * header, the hero and the composer in a scrolling body. Whether the composer is centred decides
 * which elements grow, and the anchor hook receives the same decision along with refs to the body,
 * the block and the spacer above it. All hooks run before the early return, so their order stays
 * the same if `quickComposer` changes.
 */
import { SquarePen, X } from 'lucide-react'
import { Suspense } from 'react'
import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import { createDeferredComponent } from '../shell/deferred/createDeferredComponent.tsx'
import { useKeyboardOffset } from '../shell/phone/useKeyboardOffset.ts'
import { IconButton } from '../frame/controls/IconButton.tsx'
import { t } from '../frame/text/t.ts'
import { useCompactLayout } from '../runtime/values/viewport.ts'
import { PaneDropIndicators } from '../shell/drag/PaneDropIndicators.tsx'
import { ProductWordmark } from '../shell/ProductWordmark.tsx'
import { ThreadDragHandle } from '../shell/drag/ThreadDragHandle.tsx'
import { DraftComposer } from './view/DraftComposer.tsx'
import { DraftProjectSwitcher } from './view/DraftProjectSwitcher.tsx'
import type { ThreadDraftViewProps } from './view/types.ts'
import { useComposerAnchor } from './view/useComposerAnchor.ts'

/**
 * Loads the news line's code separately from this view, which is why it is rendered inside
 * `Suspense`.
 */
const NewsLine = createDeferredComponent(async () => (await import('./news/NewsLine.tsx')).NewsLine)

/**
 * Automatic margins position a block of limited width. The pane header and the body use the same
 * table, with the centre as the default, so that they line up.
 */
const ALIGNMENTS = { left: 'mr-auto', center: 'mx-auto', right: 'ml-auto' }

/**
 * The view in which the user writes a new thread: in the window, in a pane, in the quick composer or as a
 * side chat.
 */
export function ThreadDraftView(props: ThreadDraftViewProps) {
  const { project, compact, paneId, hideHero, quickComposer, droppableRef } = props
  const isPhone = useCompactLayout()
  // A chat-only page has a single project and no other pages. So it needs no menu of projects, and no news,
  // because those link to other pages.
  const isWholeApp = !props.chatOnly
  // The hook must stay on the left of `&&`. On the right, it would be skipped in a chat-only page,
  // and React needs the same hooks in each render.
  const hasNewsLine = useSharedSettingsStore((settings) => settings.newsLineEnabled) && isWholeApp
  // Used only on phones, as a margin below the body, and only while it is greater than zero.
  const { liftOffset } = useKeyboardOffset(!props.isLifted)
  // Whether the composer is in the middle of the view. Otherwise it is at the bottom, as in a thread.
  const isCentred = !isPhone && !hideHero && !quickComposer
  const { containerRef, blockRef, spacerRef } = useComposerAnchor(isCentred)
  // Shared by the project switchers in this component. The pane header builds its own props,
  // because it is a separate component.
  const switching = {
    currentProjectId: project.id,
    paneId,
    quickComposer,
    onSelectProject: props.onProjectChange,
  }
  // A new key makes React discard the composer and its local state. So choosing another project
  // starts a fresh composer, unless an isolated draft supplies its own id, which then stays the
  // same across projects.
  const composer = <DraftComposer key={props.isolatedDraft?.composerId ?? project.id} {...props} />

  // This layout attaches neither `droppableRef` nor the anchor refs. The composer isn't centred
  // here either, so the anchor hook has been called with false.
  if (quickComposer) {
    return (
      <div
        data-draft-body=""
        data-quorvane-attachment-drop-target=""
        className="relative flex flex-col gap-1"
      >
        <div data-draft-controls="" className="flex">
          <DraftProjectSwitcher variant="compact" {...switching} />
        </div>
        {composer}
      </div>
    )
  }

  // The header contains a project switcher, so the hero leaves out its own when there is a header.
  const hasHeader = compact && paneId !== undefined
  // False if the hero is hidden, which React renders as nothing. When the composer is at the
  // bottom, the hero takes up the free space above it, because the block grows and the hero has
  // `flex-1`.
  const hero = !hideHero && (
    <div
      data-draft-hero=""
      className={`flex flex-col items-center justify-center gap-1 pb-5 ${isCentred ? '' : 'flex-1'}`}
    >
      <h1 className={compact ? 'text-[clamp(1.375rem,2vw,1.875rem)]' : 'text-[clamp(1.875rem,3vw,3.125rem)]'}>
        <ProductWordmark />
      </h1>
      {!hasHeader && isWholeApp && <DraftProjectSwitcher variant="hero" {...switching} />}
      {hasNewsLine && (
        <div className="mt-1 h-row w-full">
          <Suspense>
            <NewsLine visitKey={`draft:${paneId ?? ''}`} />
          </Suspense>
        </div>
      )}
    </div>
  )
  return (
    <div
      ref={droppableRef}
      data-quorvane-attachment-drop-target=""
      className={`relative flex h-full min-h-0 min-w-0 flex-1 flex-col ${props.isDragging ? 'opacity-60' : ''}`}
    >
      {hasHeader && <DraftPaneHeader {...props} />}
      <div
        ref={containerRef}
        data-draft-body=""
        style={isPhone && liftOffset > 0 ? { marginBottom: liftOffset } : undefined}
        className={`flex min-h-0 flex-1 flex-col overflow-y-auto py-3 ${isCentred && !compact ? 'px-8' : 'px-3'}`}
      >
        <div ref={spacerRef} className="shrink-0" />
        <div
          ref={blockRef}
          className={`flex w-full max-w-conversation shrink-0 flex-col justify-end ${ALIGNMENTS[props.paneAlign ?? 'center']} ${isCentred ? '' : 'grow'}`}
        >
          {hero}
          {hideHero && props.onProjectChange && <DraftProjectSwitcher variant="compact" {...switching} />}
          {composer}
        </div>
      </div>
      <PaneDropIndicators dropIndicator={props.dropIndicator} />
    </div>
  )
}

/**
 * The title bar of a draft in a compact pane. The handle appears only if there is a ref for it,
 * and the class for content over the drag region changes accordingly. The close button needs both
 * `showCloseButton` and `onClose`, so setting the flag alone shows nothing.
 */
function DraftPaneHeader({ project, paneId, dragHandleRef, onClose, ...props }: ThreadDraftViewProps) {
  return (
    <div
      data-draft-compact-header=""
      className={`shrink-0 ${props.headerNeedsTrafficLightPad ? 'quorvane-mac-traffic-light-pad' : ''}`}
    >
      <div
        className={`flex h-toolbar max-w-conversation items-center gap-2 pr-1.5 pl-3 ${ALIGNMENTS[props.paneAlign ?? 'center']} ${dragHandleRef ? 'quorvane-content-over-drag-region' : 'quorvane-content-over-drag-region--drag'}`}
      >
        {dragHandleRef && <ThreadDragHandle handleRef={dragHandleRef} />}
        <SquarePen aria-hidden className="size-4 shrink-0 text-muted" />
        <span className="min-w-0 flex-1 truncate font-medium">{t('New thread')}</span>
        <DraftProjectSwitcher
          variant="compact"
          currentProjectId={project.id}
          paneId={paneId}
          onSelectProject={props.onProjectChange}
        />
        {props.showCloseButton && onClose && (
          <IconButton label={t('Close')} className="quorvane-overlay-header__controls" onPress={onClose}>
            <X />
          </IconButton>
        )}
      </div>
    </div>
  )
}
