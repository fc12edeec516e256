/*
 * Renders the row of buttons that limit a palette search to one kind of result and, below it, a
 * line that tells which project and worktree a file search covers. It keeps no state of its own:
 * the selected scope, the loading flag and the file scope come in through `search`, and a press
 * goes out through `onSelect`. The line about files shows for 'files' and also for 'all', because
 * both scopes include files.
 */
import { Folder, LoaderCircle } from 'lucide-react'
import { ToggleButton } from 'react-aria-components/ToggleButton'
import { Toolbar } from 'react-aria-components/Toolbar'
import { t } from '../../frame/text/t.ts'
import { projectLabel } from '../../projects/projectLabel.ts'
import { pathBaseName } from '../../runtime/values/fileTypes.ts'
import { PALETTE_SCOPES, type PaletteScope, SCOPE_LABELS, scopeCovers } from './paletteResults.ts'
import { SCOPE_ICONS } from './scopeIcons.ts'
import type { PaletteSearch } from './usePaletteSearch.ts'

export function PaletteScopeBar({
  search,
  onSelect,
}: {
  search: PaletteSearch
  /**
   * Also called for a press on the button that is already selected, because `search.scope` alone
   * decides which button looks selected.
   */
  onSelect: (scope: PaletteScope) => void
}) {
  const { project, worktreePath, worktreeBranch } = search.fileScope
  return (
    <>
      <Toolbar
        aria-label={t('What to search')}
        className="flex gap-0.5 overflow-x-auto px-2 pb-2 [scrollbar-width:none]"
      >
        {PALETTE_SCOPES.map((scope) => {
          // Only the button for files shows progress. The spinner replaces its icon at the same
          // size, so the row doesn't shift.
          const isBusy = scope === 'files' && search.files.loading
          const Icon = isBusy ? LoaderCircle : SCOPE_ICONS[scope]
          return (
            <ToggleButton
              key={scope}
              isSelected={scope === search.scope}
              onPress={() => onSelect(scope)}
              className="flex h-control shrink-0 items-center gap-1.5 rounded-md px-2 text-xs text-muted -outline-offset-2 outline-focus hover:text-foreground data-focus-visible:outline-2 data-selected:bg-foreground/7 data-selected:text-foreground"
            >
              <Icon aria-hidden className={`size-3.5 ${isBusy ? 'motion-safe:animate-spin' : ''}`} />
              {t(SCOPE_LABELS[scope])}
            </ToggleButton>
          )
        })}
      </Toolbar>
      {scopeCovers(search.scope, 'files') && (
        <p className="flex items-center gap-1.5 px-4 pb-2 text-xs text-muted">
          <Folder aria-hidden className="size-3.5 shrink-0" />
          <span className="truncate">
            {project
              ? t('Files in {project}', { project: projectLabel(project) })
              : t('Open a project to search its files')}
          </span>
          {worktreePath && (
            <span title={worktreePath} className="truncate">
              · {worktreeBranch ?? pathBaseName(worktreePath)}
            </span>
          )}
        </p>
      )}
    </>
  )
}
