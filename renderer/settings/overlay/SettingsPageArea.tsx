import { Suspense } from 'react'
import { ScreenLoader } from '../../shell/deferred/ScreenLoader.tsx'
import { BrowserRemoteConnectionGate } from '../../remote/browserClient/BrowserRemoteConnectionGate.tsx'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { CONNECTION_GATED_SECTIONS, isAgentSection } from '../sections.ts'
import type { PendingAnchor } from './settingsNavigation.ts'
import { type SectionRouterProps, SettingsSectionRouter } from './SettingsSectionRouter.tsx'
import { useAnchorScroll } from './useAnchorScroll.ts'
import { ReadOnlyPage } from './ReadOnlyPage.tsx'

type Props = SectionRouterProps & { anchor: PendingAnchor | undefined }

/**
 * Renders a page in its scroll area, once its code has loaded. In a browser, some pages also wait until the
 * host is connected.
 */
export function SettingsPageArea({ anchor, ...route }: Props) {
  const { section } = route
  const isCompact = useCompactLayout()
  const content = (
    <Suspense fallback={<ScreenLoader />}>
      <ReadOnlyPage section={section} machine={route.machine}>
        <SettingsSectionRouter {...route} />
      </ReadOnlyPage>
      <AnchorScroll anchor={anchor} />
    </Suspense>
  )
  const gated =
    CONNECTION_GATED_SECTIONS.has(section) || isAgentSection(section) ? (
      <BrowserRemoteConnectionGate allowOffline={section === 'profile' || section === 'archived'}>
        {content}
      </BrowserRemoteConnectionGate>
    ) : (
      content
    )
  return (
    <div
      data-settings-scroll-area="true"
      className={`relative min-h-0 flex-1 overflow-y-auto [overflow-anchor:none] [scrollbar-gutter:stable] ${isCompact ? 'm-settings__body px-4 pt-3 pb-20' : 'p-8'}`}
    >
      {gated}
    </div>
  )
}

/**
 * Scrolls to the row that a link or a search result leads to. Rendered inside the Suspense boundary, so that
 * it only looks for the row after the page has loaded.
 */
function AnchorScroll({ anchor }: Pick<Props, 'anchor'>) {
  useAnchorScroll(anchor)
  return null
}
