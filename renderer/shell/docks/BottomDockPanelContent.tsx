/*
 * Picks the panel for a docked tab and connects it to the stores. The small wrapper components
 * exist because the table renders its entries without props, so each wrapper reads the project,
 * context or root that its panel needs.
 */
import { type ComponentType, useMemo } from 'react'
import { BrowserDockSlot } from '../../browser/BrowserDockSlot.tsx'
import { useBrowserTabsStore } from '../../browser/tabs/useBrowserTabsStore.ts'
import { FilesPanelContent } from '../../files/FilesPanelContent.tsx'
import { ProjectNotesPanel } from '../../files/notes/ProjectNotesPanel.tsx'
import { GitPanelContent } from '../../git/GitPanelContent.tsx'
import { useAppStore } from '../../state/app/store.ts'
import { resolveFilesRootContext } from '../../state/files/filesRoot.ts'
import type { RightPanelTab } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { selectFocusedProjectId } from '../../state/selectors/panes.ts'
import { UsagePanel } from '../../usage/UsagePanel.tsx'

export function BottomDockPanelContent({ tab }: { tab: RightPanelTab }) {
  // The table is partial, so a kind of tab without an entry renders nothing.
  const Panel = PANELS[tab]
  return Panel && <Panel />
}

const PANELS: Partial<Record<RightPanelTab, ComponentType>> = {
  usage: UsagePanel,
  notes: DockedNotes,
  browser: DockedBrowser,
  git: DockedGit,
  files: DockedFiles,
}

function DockedNotes() {
  // Without a focused project, the notes of the first project are shown, and without projects
  // nothing is. The key mounts the panel again when the project changes, so that no component
  // state carries over from one project to another.
  const projectId = useAppStore((state) => selectFocusedProjectId(state) ?? state.projects[0]?.id)
  return projectId && <ProjectNotesPanel key={projectId} projectId={projectId} />
}

function DockedBrowser() {
  return <BrowserDockSlot extracted={useBrowserTabsStore((state) => state.extracted)} />
}

function DockedGit() {
  const context = usePanelStore((state) => state.gitReviewContext)
  return (
    <GitPanelContent
      gitPanelContext={context}
      onClose={() => usePanelStore.getState().setGitReviewContext(null)}
    />
  )
}

function DockedFiles() {
  const context = usePanelStore((state) => state.filesPanelContext)
  const projects = useAppStore((state) => state.projects)
  // Resolved again just when the context or the project list changes, so other renders pass the
  // same root object on.
  const root = useMemo(() => resolveFilesRootContext(context, projects), [context, projects])
  return root && <FilesPanelContent rootContext={root} />
}
