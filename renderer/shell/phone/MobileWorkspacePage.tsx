/*
 * Shows the Git changes and the files of the folder that the panel store's review context names.
 * The store's right panel tab decides which of the two is active, and choosing a tab writes to the
 * store, so the page keeps no tab state of its own. The project and worktree path from the context
 * also determine the files root and the folder line in the header. The header's back button and
 * the Git panel's close callback both lead to navigateMobileBack.
 */
import { type ReactNode, useMemo } from 'react'
import type { Project } from '../../contracts/records/projects/project.ts'
import { FilesPanelContent } from '../../files/FilesPanelContent.tsx'
import { SegmentedTabs } from '../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../frame/text/t.ts'
import { GitPanelContent } from '../../git/GitPanelContent.tsx'
import { RemoteServerChip } from '../../projects/icons/ProjectIcon.tsx'
import { useProjectRemoteInfo } from '../../projects/machines/useProjectMachines.ts'
import { projectLabel } from '../../projects/projectLabel.ts'
import { makeFilesRootContext } from '../../state/files/filesRoot.ts'
import { folderStatus } from '../../state/git/folderStatus.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useProject } from '../../state/selectors/records.ts'
import { openFilesPanel } from '../../threads/actions/panels/openFilesPanel.ts'
import { worktreeBranchForPath } from '../../threads/actions/worktrees/worktreeBranchForPath.ts'
import { PageLayout } from '../frame/PageLayout.tsx'
import { navigateMobileBack } from './pageHistory.ts'
import { MobilePageBottomBar } from './pageSlots.tsx'
import { useKeyboardAvoidance } from './useKeyboardAvoidance.ts'

/** The files and changes of a project or worktree, as two tabs of a phone's page. */
export function MobileWorkspacePage() {
  const context = usePanelStore((state) => state.gitReviewContext)
  // A store tab other than files is shown as changes. The selector returns the same string for all
  // of those, so a switch between two of them doesn't render this page again.
  const active = usePanelStore(({ rightPanelTab }) => (rightPanelTab === 'files' ? 'files' : 'changes'))
  const project = useProject(context?.projectId)
  const worktreePath = context?.worktreePath
  const worktreeBranch = project && worktreePath && worktreeBranchForPath(project.id, worktreePath)
  // Keeps the same context object until the project, path or branch changes, so the files panel
  // doesn't get a new one on each render. Without a project there is no root, and the files tab
  // stays empty.
  const filesRoot = useMemo(
    () => project && makeFilesRootContext(project, worktreePath, worktreeBranch),
    [project, worktreePath, worktreeBranch],
  )
  const avoidance = useKeyboardAvoidance()
  const labels = { files: t('Files'), changes: t('Git') }

  function choose(tab: typeof active) {
    // Opening the files needs a project's id, so without a project only the store's tab is set.
    // The tab called `changes` here has the name `git` in the store.
    if (tab === 'files' && project) openFilesPanel(project.id, worktreePath)
    else usePanelStore.getState().setRightPanelTab(tab === 'files' ? 'files' : 'git')
  }

  const content = (
    <div className="flex h-full flex-col" {...avoidance}>
      <div className="relative min-h-0 flex-1">
        <TabPanel id="mobile-workspace-changes-panel" label={t('Changes')} isActive={active === 'changes'}>
          <GitPanelContent
            hideToolbar
            gitPanelContext={context}
            compactHeaderActions={active === 'changes'}
            onClose={navigateMobileBack}
          />
        </TabPanel>
        <TabPanel id="mobile-workspace-files-panel" label={labels.files} isActive={active === 'files'}>
          {filesRoot && (
            <FilesPanelContent compact rootContext={filesRoot} compactActionsVisible={active === 'files'} />
          )}
        </TabPanel>
      </div>
      <MobilePageBottomBar>
        <SegmentedTabs
          equalWidth
          delayActiveText
          className="w-full"
          ariaLabel={t('Workspace')}
          tabs={(['files', 'changes'] as const).map((id) => ({ id, label: labels[id] }))}
          active={active}
          onChange={choose}
        />
      </MobilePageBottomBar>
    </div>
  )
  return (
    <PageLayout
      mobileNavigation
      title={labels.changes}
      compactTitle={labels[active]}
      compactHeaderChildren={
        <div className="min-w-0 flex-1">
          <h1 className="truncate text-base/tight font-semibold">{labels[active]}</h1>
          {project && <FolderName project={project} worktreePath={worktreePath} />}
        </div>
      }
      onCompactBack={navigateMobileBack}
      sidebar={null}
      content={content}
    />
  )
}

/** Shows the project, branch and machine, so that the user sees whether they have opened the right folder. */
function FolderName({
  project,
  worktreePath,
}: {
  project: Project
  worktreePath: string | null | undefined
}) {
  // Selects just the branch, so other changes to the folder's Git status don't render this line
  // again. Without a status the branch is undefined, and the filter below drops it along with its
  // separator: `Shop` on `main` reads `Shop · main`, and otherwise only `Shop`.
  const branch = useGitStatusStore((git) => folderStatus(git, project.id, worktreePath)?.branch)
  return (
    <div className="flex items-center gap-2 text-xs text-muted">
      <span className="truncate">{[projectLabel(project), branch].filter(Boolean).join(' · ')}</span>
      <RemoteServerChip info={useProjectRemoteInfo(project)} size="full" />
    </div>
  )
}

type TabPanelProps = { id: string; label: string; isActive: boolean; children: ReactNode }

/** Stays mounted while hidden, to keep its scroll position and typed text. */
function TabPanel({ id, label, isActive, children }: TabPanelProps) {
  // Both panels fill the same area, so the hidden one must not take focus or clicks, which `inert`
  // ensures. An element can make itself visible inside an invisible parent, and the zero opacity
  // hides that case too.
  return (
    <div
      id={id}
      role="tabpanel"
      aria-label={label}
      inert={!isActive}
      className={`absolute inset-0 ${isActive ? '' : 'invisible opacity-0'}`}
    >
      {children}
    </div>
  )
}
