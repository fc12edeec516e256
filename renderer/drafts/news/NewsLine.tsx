/*
 * Renders the current item of a visit's news, with an action button, navigation controls and, for
 * changes in a release, a card with details below the line. The visit supplies the sources and
 * holds the pause state, and `useNewsTicker` picks the item from them. `NewsLine` combines
 * pointer, focus, activity nearby, pause and an open card into `isHeld`, which it passes to the
 * ticker and to the row. The row animates a new slot, and the buttons report back to `NewsLine`,
 * which owns the card.
 */
import { ChevronLeft, ChevronRight, ExternalLink, Pause, Play, X } from 'lucide-react'
import { type FocusEvent, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { NewsHighlightCard } from './changelog/NewsHighlightCard.tsx'
import type { ChangelogHighlight } from './changelog/highlights.ts'
import type { NewsItem } from './newsItem.ts'
import { openNewsVisit } from './newsVisits.ts'
import { useIsBusyAround } from './useIsBusyAround.ts'
import { useNewsLineStore } from './useNewsLineStore.ts'
import { useNewsSources } from './useNewsSources.ts'
import { useNewsTicker } from './useNewsTicker.ts'

type Props = {
  /**
   * Identifies the page that shows the line of news. When the user returns to that page, the news continue
   * where they were.
   */
  visitKey?: string
  className?: string
}

/** Shows one line of tips, hints and news. Its height is constant, so that nothing below it moves. */
export function NewsLine({ visitKey, className = '' }: Props) {
  const root = useRef<HTMLDivElement>(null)
  const actionButton = useRef<HTMLButtonElement>(null)
  // The initializer opens the visit on mount, so a later change of `visitKey` has no effect until
  // the line is mounted again.
  const [visit] = useState(() => openNewsVisit(visitKey))
  const { sources, highlights } = useNewsSources(visit)
  const isPaused = useStore(visit.progress, ({ paused }) => paused)
  const [isPointed, setPointed] = useState(false)
  const [hasFocus, setFocus] = useState(false)
  const [card, setCard] = useState<ChangelogHighlight>()
  const isBusy = useIsBusyAround(root)
  // One reason is enough to hold the line. The open card counts too, because otherwise the line
  // could advance to another item while the details of this one are still shown.
  const isHeld = isPaused || isPointed || hasFocus || isBusy || card !== undefined
  const ticker = useNewsTicker(visit, sources, isHeld)
  const { item } = ticker

  // Also serves as the card's `onNavigate`. Going to the next change therefore retires that one as
  // well and replaces the content of the card without closing it.
  function openCard(highlight: ChangelogHighlight) {
    useNewsLineStore.getState().retireHighlight(highlight.id)
    setCard(highlight)
  }
  // Returns the focus to the button that opened the card, because the focused close button may
  // disappear with the card. The ref is null if the current item has no action.
  function closeCard() {
    setCard(undefined)
    actionButton.current?.focus()
  }
  // Writes to the visit's store. The subscription above then updates `isPaused`.
  const togglePause = () => visit.progress.setState({ paused: !isPaused })
  // React's blur event bubbles, so it also arrives when the focus moves from one button of the
  // line to another. The focus counts as lost only if its new target is outside the line or
  // unknown, as when the window loses focus.
  const handleBlur = ({ currentTarget, relatedTarget }: FocusEvent) =>
    setFocus(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))

  return (
    <div
      ref={root}
      data-news-line=""
      className={`group/news @container relative h-row text-xs text-muted ${className}`}
      onPointerEnter={() => setPointed(true)}
      onPointerLeave={() => setPointed(false)}
      onFocus={() => setFocus(true)}
      onBlur={handleBlur}
      // The focus stays on the button that opened the card, so handle Escape here.
      onKeyDown={(event) => {
        // Without a card, Escape passes through to the surrounding handlers. With one, it must
        // stop here, so that a single key press doesn't also trigger an ancestor's handler.
        if (!card || event.key !== 'Escape') return
        event.stopPropagation()
        closeCard()
      }}
    >
      {item && (
        <section
          aria-label={t('News and tips')}
          aria-roledescription={t('ticker')}
          className="flex h-full items-center gap-1"
        >
          {/* Balances the width of the controls, which are hidden most of the time, so that the text
              stays centered. */}
          <span className="flex-1" />
          <NewsRow item={item} slotKey={ticker.slotKey} isHeld={isHeld}>
            <ActionButton
              item={item}
              buttonRef={actionButton}
              isExpanded={card !== undefined}
              onPress={() => {
                // An item with a highlight toggles the card, and its own `onPress` isn't called.
                // Other items run their action.
                if (!item.highlight) item.action?.onPress()
                else if (card) closeCard()
                else openCard(item.highlight)
              }}
            />
          </NewsRow>
          <NewsControls
            ticker={ticker}
            isPaused={isPaused}
            onTogglePause={togglePause}
            onDismiss={() => {
              // Doesn't use `closeCard`, because that would focus the action button of the item
              // that is being dismissed.
              if (card) setCard(undefined)
              item.onDismiss()
            }}
          />
        </section>
      )}
      {card && (
        <div className="absolute inset-x-0 top-full z-30 mt-1">
          <NewsHighlightCard
            highlight={card}
            highlights={highlights}
            onNavigate={openCard}
            onClose={closeCard}
          />
        </div>
      )}
    </div>
  )
}

/**
 * A new `slotKey`, rather than a new `item`, makes the row play its entrance animation.
 */
type RowProps = { item: NewsItem; slotKey: string | undefined; isHeld: boolean; children: React.ReactNode }

function NewsRow({ item, slotKey, isHeld, children }: RowProps) {
  const row = useRef<HTMLDivElement>(null)
  // Starts with the first slot, so that the row doesn't animate when it is mounted, but only on
  // later moves.
  const shownSlot = useRef(slotKey)
  // A layout effect starts the animation before the browser paints. In a normal effect, the new
  // text could flash at full opacity before it fades in.
  useLayoutEffect(() => {
    const hasMoved = shownSlot.current !== slotKey
    // Remember the slot even if reduced motion skips the animation, so that the next comparison is
    // with the slot that was shown last.
    shownSlot.current = slotKey
    if (!hasMoved || matchMedia('(prefers-reduced-motion: reduce)').matches) return
    row.current?.animate(
      { opacity: [0, 1], transform: ['translateY(6px)', 'none'] },
      { duration: 260, easing: 'cubic-bezier(0.2, 0.7, 0.2, 1)' },
    )
  }, [slotKey])
  return (
    <div
      ref={row}
      data-news-item={item.id}
      data-news-kind={item.kind}
      data-news-slot={slotKey}
      aria-atomic
      // Let screen readers announce only the changes that the user has caused.
      aria-live={isHeld ? 'polite' : 'off'}
      className="flex min-w-0 items-center gap-1.5"
    >
      <span aria-hidden className="shrink-0 [&_svg]:size-3.5">
        {item.icon}
      </span>
      <span data-news-text="" className="truncate">
        {item.content}
      </span>
      {children}
    </div>
  )
}

function ActionButton(props: {
  item: NewsItem
  buttonRef: RefObject<HTMLButtonElement | null>
  isExpanded: boolean
  onPress: () => void
}) {
  const { item, buttonRef, isExpanded, onPress } = props
  const { action, highlight } = item
  // The button's ref then stays null, which `closeCard` allows for.
  if (!action) return null
  // An external action shows the link icon even when emphasized. The chevron appears only if the
  // action is neither external nor emphasized.
  const { label, emphasis, external, leadingIcon } = action
  return (
    <Button
      ref={buttonRef}
      size="sm"
      variant={emphasis ? 'outline' : 'ghost'}
      aria-expanded={highlight ? isExpanded : undefined}
      className="h-6 shrink-0 gap-1 px-1.5 text-xs text-foreground [&_svg]:size-3"
      onPress={onPress}
    >
      {leadingIcon}
      {label}
      {external ? <ExternalLink aria-hidden /> : !emphasis && <ChevronRight aria-hidden />}
    </Button>
  )
}

const MOST_DOTS = 5

/**
 * `position` counts from 0, where the previous button is disabled. The next button has no such
 * limit. With a single item, only the dismiss button remains.
 */
function NewsControls(props: {
  ticker: ReturnType<typeof useNewsTicker>
  isPaused: boolean
  onTogglePause: () => void
  onDismiss: () => void
}) {
  const { ticker, isPaused, onTogglePause, onDismiss } = props
  const { position, count } = ticker
  // With more items than dots, the highlight starts over: of 8 items, position 6 lights the dot
  // with index 1, because 6 % 5 = 1.
  const dots = Math.min(MOST_DOTS, count)
  const button = { size: 'sm', tooltip: false, className: 'size-5 min-w-5 [&_svg]:size-3.5' } as const
  return (
    <div
      data-news-controls=""
      className="flex min-w-max flex-1 items-center justify-end opacity-0 transition-opacity group-focus-within/news:opacity-100 group-hover/news:opacity-100 pointer-coarse:opacity-100"
    >
      {count > 1 && (
        <div className="hidden items-center @lg:flex pointer-coarse:hidden">
          <span aria-hidden className="mr-1 flex gap-1">
            {Array.from({ length: dots }, (_, index) => (
              <span
                key={index}
                className={`size-1 rounded-full bg-foreground ${index === position % dots ? '' : 'opacity-25'}`}
              />
            ))}
          </span>
          <IconButton
            {...button}
            label={t('Previous item')}
            isDisabled={position === 0}
            onPress={ticker.showPrevious}
          >
            <ChevronLeft />
          </IconButton>
          <IconButton {...button} label={t('Next item')} onPress={ticker.showNext}>
            <ChevronRight />
          </IconButton>
          <IconButton
            {...button}
            label={isPaused ? t('Advance automatically') : t('Stay on this item')}
            isActive={isPaused}
            onPress={onTogglePause}
          >
            {isPaused ? <Play /> : <Pause />}
          </IconButton>
        </div>
      )}
      <IconButton {...button} label={t('Dismiss')} onPress={onDismiss}>
        <X />
      </IconButton>
    </div>
  )
}
