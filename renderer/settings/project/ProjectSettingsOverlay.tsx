/*
 * Lays out the settings of one project around the section bodies from PROJECT_SECTIONS. The wide
 * layout puts a sidebar beside the section, while the compact one shows either the list of
 * sections or a single section. The selection is local state, and an effect copies it to the panel
 * store. Choosing another section goes through leavePage, so that a body with unsaved input can
 * ask first. Switching the machine instead opens the other copy's settings through the panel
 * store.
 */
import { Suspense, useEffect, useMemo, useState } from 'react'
import { leavePage } from '../../frame/controls/leavePage.ts'
import { ScreenLoader } from '../../shell/deferred/ScreenLoader.tsx'
import { t } from '../../frame/text/t.ts'
import type { Machine } from '../../projects/machines/machine.ts'
import { useProjectGroupMachineEntries } from '../../projects/machines/useProjectMachines.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useProductViewTracking } from '../../shell/analytics/useProductViewTracking.ts'
import { PageLayout } from '../../shell/frame/PageLayout.tsx'
import { useSidebarCollapse } from '../../shell/frame/useSidebarCollapse.ts'
import { useInnerPage } from '../../shell/phone/innerPages.ts'
import { MobilePageBottomBar } from '../../shell/phone/pageSlots.tsx'
import { usePageAboveKeyboard } from '../../shell/phone/useRoomAboveKeyboard.ts'
import { FooterButton } from '../../sidebar/footer/FooterButton.tsx'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useProject } from '../../state/selectors/records.ts'
import { SettingsMoreList, SettingsMoreRow } from '../overlay/CompactSettingsList.tsx'
import { SettingsNavFooter } from '../overlay/SettingsNavFooter.tsx'
import { projectSettingsViewTracking } from '../overlay/settingsViewTracking.ts'
import { useCloseOnEscape } from '../../shell/overlays/useCloseOnEscape.ts'
import { SettingsBottomBar } from '../widgets/SettingsBottomBar.tsx'
import { SettingsMachineSelect } from '../widgets/SettingsMachineSelect.tsx'
import { PROJECT_SECTIONS, type ProjectSettingsSectionId } from './projectSections.ts'

type Props = { projectId: string; initialSection?: string | undefined; onClose: () => void }

/** The settings of one project. Remount it for another project or section. */
export function ProjectSettingsOverlay({ projectId, initialSection, onClose }: Props) {
  // Without a project, the title falls back to a general word and the body stays empty.
  const project = useProject(projectId)
  const isCompact = useCompactLayout()
  usePageAboveKeyboard()
  const close = () => leavePage(onClose)
  // Escape closes only the wide layout.
  const escapeRef = useCloseOnEscape(isCompact ? undefined : close)
  // Both states take initialSection only on mount, hence the need to remount. Without it, the wide
  // layout shows 'general' and the compact one starts with the list.
  const [sectionId, setSectionId] = useState(initialSection ?? 'general')
  const [showsIndex, setShowsIndex] = useState(initialSection === undefined)
  const showIndex = () => setShowsIndex(true)
  // Counts one inner page while the compact layout shows a section and none otherwise. showIndex
  // is the way back to the list.
  useInnerPage('projectSettings', isCompact && !showsIndex ? 1 : 0, showIndex)
  // Null until a section is given or chosen, and again after returning to the list.
  const shownId = showsIndex ? null : sectionId
  useEffect(() => usePanelStore.setState({ activeProjectSettingsSection: shownId }), [shownId])
  // An unknown id finds nothing, and the page then renders without a body.
  const section = PROJECT_SECTIONS.find(({ id }) => id === sectionId)
  // The memo keeps the same tracking object across rerenders until the section changes.
  useProductViewTracking(
    useMemo(() => projectSettingsViewTracking(sectionId), [sectionId]),
    'project_settings',
  )
  const title = t('{projectName} settings', { projectName: project?.name ?? t('Project') })
  function select(id: string): void {
    // Both states change together, and for another section only once leavePage runs this function.
    const show = () => {
      setSectionId(id)
      setShowsIndex(false)
    }
    // The selected section needs no question, since no other body replaces it. This is also how
    // 'general' first opens from the compact list, where it is already selected.
    if (id === sectionId) show()
    else leavePage(show)
  }

  const switcher = <ProjectMachineSwitcher projectId={projectId} section={sectionId} />
  // The key on the scroll area remounts it for each section, so a new section starts at the top.
  const page = (
    <div ref={escapeRef} className="flex h-full min-h-0 flex-col">
      {isCompact && <div className="flex justify-center pt-2 empty:hidden">{switcher}</div>}
      <div
        key={sectionId}
        className={`relative min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable] ${isCompact ? 'm-settings__body px-4 pt-3 pb-20' : 'p-8'}`}
      >
        {/*
         * Suspend only the section. Otherwise, the back button would disappear while the page waits for an
         * offline host.
         */}
        <Suspense fallback={<ScreenLoader />}>
          {project && section && <section.Body project={project} />}
        </Suspense>
      </div>
      {isCompact && sectionId === 'actions' && <MobilePageBottomBar>{null}</MobilePageBottomBar>}
      {!isCompact && <SettingsBottomBar>{switcher}</SettingsBottomBar>}
    </div>
  )
  if (!isCompact) {
    const sidebar = <ProjectSettingsSidebar sectionId={sectionId} onSelect={select} onClose={close} />
    return <PageLayout title={title} rightPanelOpen={false} sidebar={sidebar} content={page} />
  }
  // Back leads from a section to the list, and from the list out of the settings. The list can
  // call onClose directly, because no section body is mounted beside it.
  return (
    <PageLayout
      mobileNavigation
      rightPanelOpen={false}
      title={title}
      compactTitle={showsIndex || !section ? title : t(section.label)}
      compactBackLabel={showsIndex ? t('Back to app') : t('Back')}
      onCompactBack={showsIndex ? onClose : showIndex}
      sidebar={null}
      content={showsIndex ? <ProjectSettingsSectionList onSelect={select} /> : page}
    />
  )
}

type Navigation = { onSelect: (id: ProjectSettingsSectionId) => void }

function ProjectSettingsSidebar({
  sectionId,
  onSelect,
  onClose,
}: Navigation & { sectionId: string; onClose: () => void }) {
  const { isCollapsed, closingOverlay } = useSidebarCollapse()
  // A collapsed sidebar is drawn in its full form while an overlay is closing.
  const isRail = isCollapsed && !closingOverlay
  return (
    <nav
      aria-label={t('Project settings')}
      className={`flex h-full min-h-0 flex-col pt-2 ${isRail ? 'items-center' : 'min-w-60 px-2'}`}
    >
      <div className="flex min-h-0 flex-1 flex-col gap-px overflow-y-auto">
        {PROJECT_SECTIONS.map(({ id, label, Icon }) => (
          <FooterButton
            key={id}
            form={isRail ? 'right' : 'row'}
            icon={<Icon />}
            label={t(label)}
            isActive={id === sectionId}
            onPress={() => onSelect(id)}
          />
        ))}
      </div>
      <SettingsNavFooter onClose={onClose} />
    </nav>
  )
}

/**
 * Takes the sidebar's place in the compact layout and reports to the same select function.
 */
function ProjectSettingsSectionList({ onSelect }: Navigation) {
  return (
    <SettingsMoreList heading={t('Project settings')}>
      {PROJECT_SECTIONS.map(({ id, label, Icon }) => (
        <SettingsMoreRow key={id} icon={<Icon />} label={t(label)} onPress={() => onSelect(id)} />
      ))}
    </SettingsMoreList>
  )
}

/** Opens the same section for the project's copy on another machine. */
function ProjectMachineSwitcher({ projectId, section }: { projectId: string; section: string }) {
  const entries = useProjectGroupMachineEntries(projectId)
  const own = entries.find(({ project }) => project.id === projectId)
  // Without an entry for this copy, there is no current machine to show. In the compact layout,
  // the empty wrapper is then hidden by its own class.
  if (!own) return null
  function switchTo({ id }: Machine): void {
    // Finds the project's copy on the chosen machine. The current machine, or one without an
    // entry, changes nothing.
    const other = entries.find(({ machine }) => machine.id === id)?.project
    if (other && other.id !== projectId) usePanelStore.getState().openProjectSettings(other.id, section)
  }
  return (
    <SettingsMachineSelect
      machines={entries.map(({ machine }) => machine)}
      value={own.machine.id}
      onChange={switchTo}
    />
  )
}
