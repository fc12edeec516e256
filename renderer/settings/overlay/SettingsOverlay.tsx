/*
 * Runs the settings overlay around one navigation state, from which the page, the list of sections
 * and the machine choice are derived. A wide window shows the page beside the sidebar, with a
 * machine bar below it. A phone shows one level at a time, and going back steps through the levels
 * before it leaves the overlay. The host of a remote session lives in a separate store, so
 * switching it changes the shown page without a navigation step.
 */
import { useMemo, useState } from 'react'
import { openDialogs } from '../../frame/controls/closedByBack.ts'
import { leavePage } from '../../frame/controls/leavePage.ts'
import { t } from '../../frame/text/t.ts'
import {
  useSettingsHostServer,
  useSettingsHostStore,
} from '../../remote/browserClient/useSettingsHostStore.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useProductViewTracking } from '../../shell/analytics/useProductViewTracking.ts'
import { PageLayout } from '../../shell/frame/PageLayout.tsx'
import { useInnerPage } from '../../shell/phone/innerPages.ts'
import { MobileMachineToolbar } from '../../shell/phone/MobileMachineToolbar.tsx'
import { usePageAboveKeyboard } from '../../shell/phone/useRoomAboveKeyboard.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useSettingsMachines } from '../agents/machines/useSettingsMachines.ts'
import { settingsSectionLabel } from '../sectionList.tsx'
import { isAgentSection, isHostScopedSection, type SettingsSectionId } from '../sections.ts'
import { CompactSettingsList } from './CompactSettingsList.tsx'
import { machineChoiceFor } from './machineChoice.ts'
import { SectionMachineBar } from './SectionMachineBar.tsx'
import { preloadSettingsPage } from './sectionPages.ts'
import {
  chooseMachine,
  levelOf,
  openSection,
  type SettingsNavigation,
  stepBack,
} from './settingsNavigation.ts'
import { SettingsPageArea } from './SettingsPageArea.tsx'
import { SettingsSidebar } from './SettingsSidebar.tsx'
import { settingsViewTracking } from './settingsViewTracking.ts'
import { useCloseOnEscape } from '../../shell/overlays/useCloseOnEscape.ts'
import { useSettingsNavigation } from './useSettingsNavigation.ts'

// Most users start on the general page. This module is loaded in advance, so load that page with it.
preloadSettingsPage('general')

type Props = { onClose: () => void; onBack?: () => void }

/**
 * Without `onBack`, going back from the outermost level closes the overlay.
 */
export function SettingsOverlay({ onClose, onBack = onClose }: Props) {
  const [navigation, navigate] = useSettingsNavigation()
  const { section, screen, backTarget } = navigation
  useProductViewTracking(
    useMemo(() => settingsViewTracking(section), [section]),
    'settings',
  )
  const isCompact = useCompactLayout()
  const isRemote = isRemoteHttpWebsocketTransport()
  usePageAboveKeyboard()
  // Leads the sidebar's button and Escape through `leavePage`, so that the user can be asked about
  // unsaved input first.
  const close = () => leavePage(onClose)
  const escapeRef = useCloseOnEscape(close)
  function goBack() {
    const before = stepBack(navigation)
    if (before) navigate(before)
    else onBack()
  }
  // A wide window reports level 0, because the sidebar and the page are visible together and there
  // is no inner level to step out of.
  useInnerPage('settings', isCompact ? levelOf(navigation) : 0, goBack)
  const hostKey = useSettingsHostKey()
  const chooseHost = useSettingsHostStore((state) => state.choose)
  const choice = machineChoiceFor(navigation, useSettingsMachines(), isRemote)
  // Held here because the page and the bar below it share the choice, and because the page loses
  // its own state whenever `pageKey` changes.
  const [archivedMachineId, setArchivedMachineId] = useState('local')
  // In a remote session, choosing a machine for the archive switches the host of the whole window.
  // In a local one, the choice affects only the archive.
  const archivedMachineProps = isRemote
    ? { machineId: hostKey ?? '', onMachineChange: chooseHost }
    : { machineId: archivedMachineId, onMachineChange: setArchivedMachineId }

  function showSection(next: SettingsSectionId, anchor?: string) {
    // The updater reads the navigation at the time it runs. `leavePage` may call `show` only after
    // the user has answered, when the value from this render could be outdated.
    const show = () => navigate((now) => openSection(now, next, anchor))
    // Scrolling to a row of the same page discards no input, so don't ask the user.
    if (next === section) show()
    else leavePage(show)
  }

  // Switches to the given host before showing the desktop's list. Without an id, the current host
  // stays. `desktopOrigin` records that the list was opened from the connections and not from the
  // device's list.
  function openDesktopSettings(desktopId?: string) {
    if (desktopId) chooseHost(desktopId)
    navigate({ ...navigation, screen: 'desktop', desktopOrigin: 'connections' })
  }

  // The key remounts the page for another machine, so that unsaved input for one machine never shows for
  // another.
  const pageKey = [section, hostKey, isHostScopedSection(section, isRemote) && choice.machine?.id].join()
  // Shared by both layouts. With no host, the section `ai` on the machine `local` would have the
  // key `ai,,local` if it is host-scoped, and `ai,,false` if not, so that choosing a machine
  // remounts only pages that depend on it. Links inside a page pass on the current `backTarget`,
  // whereas the phone's list sets it to its own screen.
  const pageArea = (
    <SettingsPageArea
      key={pageKey}
      section={section}
      anchor={navigation.anchor}
      machine={choice.machine}
      archivedMachineProps={archivedMachineProps}
      openSection={(next) => navigate(openSection(navigation, next, undefined, backTarget))}
      openDesktopSettings={openDesktopSettings}
    />
  )

  // Hooks must stay above this return. The layout can change while the overlay is open, and React
  // needs the same hooks in every render.
  if (!isCompact) {
    // Choosing a machine also clears the anchor, so that the page for the new machine doesn't jump
    // to the row of an earlier link.
    return (
      <PageLayout
        title={t('Settings')}
        rightPanelOpen={false}
        sidebar={<SettingsSidebar activeSection={section} onSectionChange={showSection} onClose={close} />}
        content={
          <div ref={escapeRef} className="flex h-full min-h-0 flex-col">
            {pageArea}
            <SectionMachineBar
              section={section}
              choice={choice}
              archivedMachineProps={archivedMachineProps}
              onChoose={(id) => navigate((now) => ({ ...chooseMachine(now, id), anchor: undefined }))}
            />
          </div>
        }
      />
    )
  }
  // Schedules are opened through the app's store and not as a page of this overlay, so the overlay
  // closes first.
  function openSchedules() {
    onClose()
    useAppStore.getState().openSchedules()
  }
  // `hostKey` is only set in a remote session, so a local one never shows the toolbar for
  // switching hosts. Of the detail pages, only `memory` has it.
  const isMachineScoped =
    hostKey !== undefined && (screen === 'desktop' || (screen === 'detail' && section === 'memory'))
  // The list's key contains the screen and the host, so a change of either starts a new list
  // instead of keeping the old one's scroll position. The list knows no `root` screen, so that one
  // is passed as `device`.
  return (
    <PageLayout
      mobileNavigation
      rightPanelOpen={false}
      title={t('Settings')}
      compactTitle={compactTitleOf(navigation)}
      // The page may show a dialog or details. Close these first, as the phone's own back button does.
      onCompactBack={() => (openDialogs.count() > 0 ? openDialogs.closeTop() : goBack())}
      sidebar={null}
      content={
        <div
          className={`relative flex h-full min-h-0 flex-col ${isMachineScoped ? 'm-machine-scoped-content' : ''}`}
        >
          {screen === 'detail' ? (
            pageArea
          ) : (
            <CompactSettingsList
              key={`${screen} ${hostKey}`}
              screen={screen === 'root' ? 'device' : screen}
              hasDesktop={!isRemote || hostKey !== undefined}
              onOpenDesktop={() => navigate({ ...navigation, screen: 'desktop' })}
              onOpenSchedules={openSchedules}
              onOpenSection={(next) => navigate(openSection(navigation, next, undefined, screen))}
            />
          )}
          {isMachineScoped && <MobileMachineToolbar desktopId={hostKey} onDesktopChange={chooseHost} />}
        </div>
      }
    />
  )
}

/** Returns the connection key of the host whose settings a remote session shows. */
function useSettingsHostKey(): string | undefined {
  const bound = useSettingsHostServer()
  // Falls back to the first paired host if none is bound. The result is still `undefined` in a
  // local client, even if it has paired hosts.
  const server = remoteServers(({ servers }) => bound ?? servers[0])
  return server && isRemoteHttpWebsocketTransport() ? remoteServerConnectionKey(server) : undefined
}

function compactTitleOf({ screen, section }: SettingsNavigation): string {
  if (screen !== 'detail') return screen === 'root' ? t('Settings') : t('Desktop')
  // The general page for agents and the pages of single agents share the title of `agents`,
  // matching the one row that leads to them in the phone's list.
  return settingsSectionLabel(section === 'agentsGeneral' || isAgentSection(section) ? 'agents' : section)
}
