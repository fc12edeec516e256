import type { ReactNode } from 'react'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { hasWindowControlsOverlay } from '../chrome/titleBar.ts'
import { MobilePageHeaderScope } from '../phone/pageSlots.tsx'
import { AppShell, type AppShellProps } from './AppShell.tsx'
import { PhoneHomeHeader, PhonePageHeader } from './PhonePageHeader.tsx'
import { type PageTitle, SidebarHeaderTitle } from './SidebarHeaderTitle.tsx'
import { ALWAYS_EXPANDED_SIDEBAR, SidebarCollapseContext } from './useSidebarCollapse.ts'

export interface PageLayoutProps extends PageTitle, Omit<AppShellProps, 'sidebarHeader' | 'contentHeader'> {
  /** Shown after the title, above the sidebar. */
  sidebarHeaderChildren?: ReactNode
  /** Shown above the main area, but not on phones. */
  contentHeaderChildren?: ReactNode
  compactTitle?: string | undefined
  compactBackLabel?: string | undefined
  /** Shown in the middle of a phone's header. */
  compactHeaderChildren?: ReactNode
  /** Called by a phone's back button. Without this function, the button shows the sidebar. */
  onCompactBack?: (() => void) | undefined
}

/**
 * The layout of every full page. Its title and controls become the headers of a window, or the single header
 * of a phone.
 */
export function PageLayout({
  title,
  titleNode,
  onTitleClick,
  sidebarHeaderChildren,
  contentHeaderChildren,
  compactTitle,
  compactBackLabel,
  compactHeaderChildren,
  onCompactBack,
  ...shell
}: PageLayoutProps) {
  const isCompact = useCompactLayout()
  const isPhoneHome = isCompact && shell.compactHome === true
  const isForced = isCompact ? isPhoneHome : shell.forceSidebarExpanded === true
  const pageTitle = { title, titleNode, onTitleClick }
  const SidebarHeader = isPhoneHome ? PhoneHomeHeader : SidebarHeaderTitle

  const contentHeader =
    isCompact && !isPhoneHome ? (
      <PhonePageHeader
        {...(compactTitle === undefined ? pageTitle : { title: compactTitle })}
        onBack={onCompactBack}
        backLabel={compactBackLabel}
      >
        {compactHeaderChildren}
      </PhonePageHeader>
    ) : (
      // Without this empty bar, the window's buttons would cover the content.
      (contentHeaderChildren ?? (hasWindowControlsOverlay() && <span />))
    )

  return (
    <MobilePageHeaderScope>
      <SidebarCollapseContext value={isForced ? ALWAYS_EXPANDED_SIDEBAR : null}>
        <AppShell
          {...shell}
          forceSidebarExpanded={isForced}
          sidebarHeader={<SidebarHeader {...pageTitle}>{sidebarHeaderChildren}</SidebarHeader>}
          contentHeader={contentHeader}
        />
      </SidebarCollapseContext>
    </MobilePageHeaderScope>
  )
}
