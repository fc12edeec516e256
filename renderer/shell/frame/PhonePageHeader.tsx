/*
 * Renders the headers that phones and other compact windows show: one with a back button for
 * pages, and one with only the title for the home screen. The page header also listens for Escape
 * on the window, and moves the focus to its back button when a page change has left nothing
 * focused.
 */
import { ChevronLeft } from 'lucide-react'
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { leavePage } from '../../frame/controls/leavePage.ts'
import { t } from '../../frame/text/t.ts'
import { isComposingKey } from '../../frame/util/isComposing.ts'
import { isNavigatingByKeyboard } from '../../frame/util/keyboardUse.ts'
import { expandSidebar } from '../../state/panels/useSidebarOverlayStore.ts'
import { MobilePageHeaderSlot } from '../phone/pageSlots.tsx'
import { usePhonePage } from '../phone/usePhonePage.ts'
import type { PageTitle } from './SidebarHeaderTitle.tsx'

type Props = PageTitle & { children?: ReactNode }
type BackProps = { onBack: (() => void) | undefined; backLabel: string | undefined }

const TITLE = 'min-w-0 truncate text-lg font-semibold'

export function PhonePageHeader({ onBack, backLabel, children, ...title }: Props & BackProps) {
  // If there is nothing for the middle, the title moves into the back button, and becomes part of
  // its label. A clickable title has to stay outside, because a button can't contain another
  // button.
  const middle = children || (title.onTitleClick && <Title {...title} />)
  // Without `onBack`, Escape does nothing here, although pressing the button still shows the
  // sidebar.
  const back = usePageKeys(title.title, onBack && (() => leavePage(onBack)))
  return (
    <div className="quorvane-mobile-header" data-variant="page">
      <Button
        ref={back}
        size="lg"
        variant="ghost"
        isIconOnly={Boolean(middle)}
        aria-label={[backLabel ?? t('Back'), !middle && title.title].filter(Boolean).join(': ')}
        className={middle ? 'm-back shrink-0' : 'm-back m-back--with-title min-w-0 shrink pl-3'}
        onPress={onBack ? () => leavePage(onBack) : expandSidebar}
      >
        <ChevronLeft className="size-5 shrink-0" />
        {!middle && <span className={TITLE}>{title.titleNode ?? title.title}</span>}
      </Button>
      <div className="flex min-w-0 flex-1 items-center gap-1">{middle}</div>
      <MobilePageHeaderSlot />
    </div>
  )
}

/**
 * Keyboard support for phone pages, which a narrow or zoomed window also shows. A new page takes the focus if
 * the former one had it, and Escape leaves the page as in a wide window. Escape doesn't leave a conversation,
 * because there is no page below it.
 */
function usePageKeys(title: string, onBack: (() => void) | undefined): RefObject<HTMLButtonElement | null> {
  const back = useRef<HTMLButtonElement>(null)
  const page = usePhonePage()
  useEffect(() => {
    // Wait, because browsers remove the focus from a hidden element only with the next frame.
    const timer = setTimeout(() => {
      // The body is the active element when nothing has the focus, so this never takes it from an
      // element that the new page has focused itself.
      if (isNavigatingByKeyboard() && document.activeElement === document.body) back.current?.focus()
    }, 50)
    return () => clearTimeout(timer)
  }, [title, page])
  // An effect event sees the latest `page` and `onBack`, so the listener below can be added once
  // and still act on the current page.
  const leave = useEffectEvent((event: KeyboardEvent) => {
    const { key, target, defaultPrevented } = event
    if (key !== 'Escape' || defaultPrevented || !onBack || isComposingKey(event)) return
    const isConversation = !page && !back.current?.closest('[data-overlay-surface]')
    // A key pressed with nothing focused arrives at the body and counts as meant for this page.
    // Otherwise, its target must be inside the same shell as the back button.
    const isElsewhere =
      target !== document.body && !back.current?.closest('.quorvane-shell')?.contains(target as Node)
    if (isConversation || isElsewhere || back.current?.closest('[inert], [data-covered]')) return
    // Marks the key as used, so that a later listener that checks `defaultPrevented`, as this one
    // does, ignores it.
    event.preventDefault()
    onBack()
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => leave(event)
    window.addEventListener('keydown', listener)
    return () => window.removeEventListener('keydown', listener)
  }, [])
  return back
}

export function PhoneHomeHeader({ children, ...title }: Props) {
  return (
    <div className="quorvane-mobile-header" data-variant="home">
      <Title {...title} className="quorvane-mobile-header__home-title shrink-0" />
      <div className="quorvane-mobile-header__trailing flex min-w-0 flex-1 items-center justify-end gap-1">
        {children}
      </div>
    </div>
  )
}

function Title({
  title,
  titleNode = title,
  onTitleClick,
  className = '',
}: PageTitle & { className?: string }) {
  // Without a handler, the title is plain text, so that it isn't a stop for the Tab key.
  if (!onTitleClick) return <div className={`${TITLE} ${className}`}>{titleNode}</div>
  return (
    <button type="button" aria-label={title} className={`${TITLE} ${className}`} onClick={onTitleClick}>
      {titleNode}
    </button>
  )
}
