/*
 * Lists workflows as large rows for touch: a press selects a workflow, and the context menu of a
 * row runs or pins it. Selecting and running are left to the caller, while pinning goes straight
 * to togglePin in the data. The pinned ids decide both the order and the pin mark.
 */
import { Pin, Play } from 'lucide-react'
import { ResponsiveContextMenuTrigger } from '../../frame/controls/menu/ResponsiveContextMenuTrigger.tsx'
import { t } from '../../frame/text/t.ts'
import { sortWorkflows } from './chooseWorkflow.ts'
import { NoWorkflows } from './NoWorkflows.tsx'
import type { GitHubActionsData } from './useGitHubActionsData.ts'

type Props = {
  data: GitHubActionsData
  onSelect: (workflowId: number) => void
  onRun: (workflowId: number) => void
}

/** The list of a project's workflows, which is the first CI page on a phone. */
export function CiWorkflowList({ data, onSelect, onRun }: Props) {
  const { workflows, pinned } = data
  // An empty list doesn't tell why it is empty, so NoWorkflows gets the whole data object and not
  // just a text.
  if (workflows.length === 0) return <NoWorkflows data={data} />
  return (
    <nav aria-label={t('Workflows')} className="flex flex-col px-2 pt-2 pb-24">
      {sortWorkflows(workflows, pinned).map(({ id, name, path }) => {
        // Decides the wording and the icon of the pin item, whose id stays the same. The action
        // handler treats each id other than 'run' as a pin toggle, so a further menu item needs
        // its own branch there.
        const isPinned = pinned.includes(id)
        return (
          <ResponsiveContextMenuTrigger
            key={id}
            label={name}
            items={[
              { id: 'run', label: t('Run workflow'), icon: <Play /> },
              {
                id: 'pin',
                label: isPinned ? t('Unpin') : t('Pin'),
                icon: <Pin className={isPinned ? 'fill-current' : ''} />,
              },
            ]}
            onAction={(action) => (action === 'run' ? onRun(id) : data.togglePin(id))}
          >
            <button
              type="button"
              className="flex min-h-row w-full items-center gap-3 rounded-md px-3 py-2 text-start active:bg-row-active"
              onClick={() => onSelect(id)}
            >
              <span className="min-w-0 flex-1">
                <span className="block truncate text-sm font-medium">{name}</span>
                <span className="block truncate font-mono text-xs text-muted">{path}</span>
              </span>
              {isPinned && <Pin aria-hidden className="size-4 shrink-0 fill-current text-accent" />}
            </button>
          </ResponsiveContextMenuTrigger>
        )
      })}
    </nav>
  )
}
