/*
 * Builds a narrow column of icon buttons in three parts: navigation and panel toggles, the running
 * threads, and the footer items with the button that expands the sidebar. Each toggle takes its
 * highlight from the current view, the palette or the panel state, so it reflects changes made
 * elsewhere too. The middle part takes the height the other two leave.
 */
import { Globe, House, PanelLeftOpen, Plus, Search, SquareTerminal } from 'lucide-react'
import { startTransition, Suspense } from 'react'
import { DeferredSidebarUsageRail } from '../../shell/deferred/deferredFeatures.ts'
import { t } from '../../frame/text/t.ts'
import { selectBrowserPanelAvailable } from '../../remote/browserClient/selectBoundServer.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { usePaletteStore } from '../../shell/palette/usePaletteStore.ts'
import {
  toggleBrowserPanel,
  toggleGlobalTerminalPanel,
  useIsBrowserPanelShown,
  useIsGlobalTerminalShown,
} from '../../shell/toolbar/panelToggles.ts'
import { useAppStore } from '../../state/app/store.ts'
import { openNewThreadDraft } from '../../threads/actions/navigation/newThreadDrafts.ts'
import { FooterButton } from '../footer/FooterButton.tsx'
import { useFooterItems } from '../footer/footerItems.tsx'
import { UpdateProgressIndicator, WhatsNewButton } from '../footer/footerNotices.tsx'
import { footerButtons } from '../footer/SidebarFooter.tsx'
import { RailLiveThreadList } from './RailLiveThreadList.tsx'

/** Replaces the sidebar while it is collapsed. */
export function SidebarRail({ onExpand }: { onExpand: () => void }) {
  const viewKind = useAppStore(({ view }) => view.kind)
  const palette = usePaletteStore()
  const hasBrowser = useRemoteServersStore(selectBrowserPanelAvailable)
  const showsBrowser = useIsBrowserPanelShown()
  const showsTerminal = useIsGlobalTerminalShown()
  const { shortcuts, settings, remoteAccess } = useFooterItems()
  // Entries whose feature is unavailable become `false` and are filtered out before
  // `footerButtons` gets the list, so the order here is the order on screen.
  const top = [
    {
      id: 'home',
      icon: <House />,
      label: t('Home'),
      isActive: viewKind === 'home',
      // Reads the action from the store at the time of the press. The transition lets React keep
      // the current page responsive while home renders.
      onPress: () => startTransition(useAppStore.getState().openHome),
    },
    { id: 'search', icon: <Search />, label: t('Search'), isActive: palette.isOpen, onPress: palette.open },
    hasBrowser && {
      id: 'browser',
      icon: <Globe />,
      label: t('Browser'),
      isActive: showsBrowser,
      onPress: toggleBrowserPanel,
    },
    hasClientCapability('localBackend') && {
      id: 'terminal',
      icon: <SquareTerminal />,
      label: t('Terminal'),
      isActive: showsTerminal,
      onPress: toggleGlobalTerminalPanel,
    },
    {
      id: 'new',
      icon: <Plus />,
      label: t('New thread'),
      isActive: viewKind === 'draft',
      // The wrapper keeps arguments of the press handler away from `openNewThreadDraft`, whose
      // first parameter is a project id. Called without one, it isn't tied to a project here.
      onPress: () => openNewThreadDraft(),
    },
  ]
  // The footer part is capped at half the window height and scrolls beyond that, so many shortcuts
  // can't push the running threads out.
  return (
    <div className="absolute inset-y-0 left-0 flex w-12 flex-col items-center gap-1 py-2">
      {footerButtons(
        top.filter((item) => item !== false),
        'right',
      )}
      <RailLiveThreadList />
      <div className="flex max-h-[50vh] flex-col items-center gap-1 overflow-y-auto border-t border-separator pt-2">
        <Suspense>
          <DeferredSidebarUsageRail orientation="column" />
        </Suspense>
        <UpdateProgressIndicator form="right" />
        <WhatsNewButton form="right" />
        {footerButtons([...shortcuts, settings, ...remoteAccess], 'right')}
        <FooterButton form="right" icon={<PanelLeftOpen />} label={t('Expand sidebar')} onPress={onExpand} />
      </div>
    </div>
  )
}
