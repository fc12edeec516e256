import { ChevronLeft } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { leavePage } from '../../frame/controls/leavePage.ts'
import { t } from '../../frame/text/t.ts'
import { expandSidebar } from '../../state/panels/useSidebarOverlayStore.ts'
import { MobilePageHeaderSlot } from '../phone/pageSlots.tsx'
import type { PageTitle } from './SidebarHeaderTitle.tsx'

type Props = PageTitle & { children?: ReactNode }
type BackProps = { onBack: (() => void) | undefined; backLabel: string | undefined }

const TITLE = 'min-w-0 truncate text-lg font-semibold'

export function PhonePageHeader({ onBack, backLabel, children, ...title }: Props & BackProps) {
  const middle = children || (title.onTitleClick && <Title {...title} />)
  return (
    <div className="quorvane-mobile-header" data-variant="page">
      <Button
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
  if (!onTitleClick) return <div className={`${TITLE} ${className}`}>{titleNode}</div>
  return (
    <button type="button" aria-label={title} className={`${TITLE} ${className}`} onClick={onTitleClick}>
      {titleNode}
    </button>
  )
}
