/*
 * Renders the sidebar of the CI page, either in full or as a narrow rail with one button that
 * expands it. The data object supplies the account, the workflows and the pins, and the project
 * menu works through the project switch. Selecting and running a workflow are left to the caller,
 * while pinning calls togglePin in the data directly. The footer is shown in both forms.
 */
import { CircleUserRound, Pin, Play, Workflow } from 'lucide-react'
import type { ActionsWorkflow } from '../../contracts/records/git/actionsRun.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { useSidebarCollapse } from '../../shell/frame/useSidebarCollapse.ts'
import { SettingsNavFooter } from '../../settings/overlay/SettingsNavFooter.tsx'
import { FooterButton } from '../../sidebar/footer/FooterButton.tsx'
import { SidebarButton } from '../../sidebar/SidebarButton.tsx'
import { sortWorkflows } from './chooseWorkflow.ts'
import { CiProjectMenu } from './CiProjectMenu.tsx'
import type { CiProjectSwitch } from './useCiProjectSwitch.ts'
import type { GitHubActionsData } from './useGitHubActionsData.ts'

type Props = {
  data: GitHubActionsData
  /**
   * Undefined if no project is selected. The project menu is then left out.
   */
  projectSwitch: CiProjectSwitch | undefined
  onSelect: (workflowId: number) => void
  onRun: (workflowId: number) => void
  onClose: () => void
}

/**
 * Shows the project, the forge account that is used to read its CI runs, and its workflows. Pinned workflows
 * come first.
 */
export function CiWorkflowSidebar({ data, projectSwitch, onSelect, onRun, onClose }: Props) {
  const { isCollapsed, closingOverlay, expand } = useSidebarCollapse()
  // While closingOverlay is set, a collapsed sidebar still renders its full content. It turns into
  // the rail when that ends.
  const isRail = isCollapsed && !closingOverlay
  // The text for an empty list is held back while workflows load and after a load error. In both
  // cases an empty array doesn't mean that the project has no workflows.
  const { selectedProject, workflows, pinned, loadingWorkflows } = data
  const label = t('Workflows')
  return (
    <div className={`flex h-full min-h-0 flex-col pt-2 ${isRail ? 'items-center' : 'min-w-60 px-2'}`}>
      {isRail ? (
        <div className="flex-1">
          <FooterButton form="right" isActive icon={<Workflow />} label={label} onPress={expand} />
        </div>
      ) : (
        <>
          {selectedProject && projectSwitch && (
            <CiProjectMenu selectedProject={selectedProject} projectSwitch={projectSwitch} />
          )}
          <AccountLine data={data} />
          <nav aria-label={label} className="flex min-h-0 flex-1 flex-col gap-px overflow-y-auto pt-2">
            {sortWorkflows(workflows, pinned).map((workflow) => (
              <SidebarButton
                key={workflow.id}
                icon={<Workflow />}
                label={workflow.name}
                tooltip={workflow.name}
                isActive={workflow.id === data.selectedWorkflowId}
                secondLine={<span className="truncate font-mono text-2xs text-muted">{workflow.path}</span>}
                className="group"
                suffix={
                  <RowControls
                    workflow={workflow}
                    isPinned={pinned.includes(workflow.id)}
                    onRun={onRun}
                    onTogglePin={data.togglePin}
                  />
                }
                onPress={() => onSelect(workflow.id)}
              />
            ))}
            {!loadingWorkflows && !data.loadError && workflows.length === 0 && (
              <p className="p-4 text-center text-xs text-muted">{t('No workflows')}</p>
            )}
          </nav>
        </>
      )}
      <SettingsNavFooter onClose={onClose} />
    </div>
  )
}

/**
 * Hides a control until its row is hovered or contains the focus. This relies on the group class
 * that the row sets. Opacity keeps the control in the layout and reachable with the Tab key, so
 * the row doesn't shift when it appears. A coarse pointer can't hover, so there the control stays
 * visible.
 */
const ON_HOVER = 'opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100'

type RowControlsProps = {
  workflow: ActionsWorkflow
  isPinned: boolean
  onRun: (workflowId: number) => void
  onTogglePin: (workflowId: number) => void
}

/**
 * The pin button of a pinned workflow skips ON_HOVER, because it also serves as the mark that
 * shows the pin. The run button and the pin button of other workflows appear on hover.
 */
function RowControls({ workflow, isPinned, onRun, onTogglePin }: RowControlsProps) {
  return (
    <>
      <IconButton size="sm" label={t('Run workflow')} className={ON_HOVER} onPress={() => onRun(workflow.id)}>
        <Play />
      </IconButton>
      <IconButton
        size="sm"
        label={isPinned ? t('Unpin') : t('Pin')}
        className={isPinned ? 'text-accent' : ON_HOVER}
        onPress={() => onTogglePin(workflow.id)}
      >
        <Pin className={isPinned ? 'fill-current' : ''} />
      </IconButton>
    </>
  )
}

/**
 * Renders nothing until the data names an account, so the line takes no space before that.
 */
function AccountLine({ data: { shownAccount, accounts } }: Pick<Props, 'data'>) {
  if (!shownAccount) return null
  const { login, host } = shownAccount
  // The login alone is enough unless another account has the same one on a different host. With
  // "sam" on hosts A and B, the host is shown too. With "sam" on A and "kim" on B, it isn't.
  const isAmbiguous = accounts.some((other) => other.login === login && other.host !== host)
  return (
    <p className="flex min-w-0 items-center gap-1.5 px-2 py-1 text-xs text-muted">
      <CircleUserRound aria-hidden className="size-3.5 shrink-0" />
      <span className="truncate">{login}</span>
      {isAmbiguous && <span className="truncate opacity-70">{host}</span>}
    </p>
  )
}
