/*
 * Lists a pull request's checks in the sidebar, with a count of the passed ones and a toggle for
 * long lists. The checks come from the details under the scope's cache key, and each row takes the
 * project from the same scope. A check can lead to two places: its own URL, which opens
 * externally, and a run inside the app, if an id can be parsed from that URL.
 */
import { Workflow } from 'lucide-react'
import { useState } from 'react'
import type { PrCheck } from '../../../../contracts/records/git/pullRequest.ts'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { t } from '../../../../frame/text/t.ts'
import { openExternalWithToast } from '../../../../runtime/values/links.ts'
import { classifyCiCheck } from '../../../../state/git/pullRequests/ciChecks.ts'
import { useAppStore } from '../../../../state/app/store.ts'
import { parseActionsRunId } from '../../actions/mergeState.ts'
import { CiCheckIcon, CiCheckStatusLabel } from '../../parts/CiCheckStatus.tsx'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails } from '../../scope/usePrSummary.ts'
import { PrSidebarSection } from './PrSidebarSection.tsx'

/**
 * The number of rows in the collapsed list. With 11 checks, 8 are shown and the button offers 3
 * more. With 8 or fewer, there is no button.
 */
const SHOWN_CHECKS = 8

export function PrChecksSection() {
  // Missing details count as no checks, so the section is absent in both cases.
  const checks = usePrDetails(usePrScope().cacheKey)?.checks ?? []
  const [isExpanded, setExpanded] = useState(false)
  // This return must stay below the hooks, because React needs the same hooks to run on each
  // render.
  if (checks.length === 0) return null
  const hidden = Math.max(0, checks.length - SHOWN_CHECKS)
  // Counted over the full list, not the visible rows, so the header stays the same when the list
  // is expanded.
  const passed = checks.filter((check) => classifyCiCheck(check).status === 'passed').length
  return (
    <PrSidebarSection
      title={t('Checks')}
      action={
        <span className="text-xs text-muted tabular-nums">
          {t('{passed} of {total} passed', { passed, total: checks.length })}
        </span>
      }
    >
      <ul className="flex flex-col gap-1.5">
        {(isExpanded ? checks : checks.slice(0, SHOWN_CHECKS)).map((check, index) => (
          <CheckRow key={`${check.name}-${index}`} check={check} />
        ))}
      </ul>
      {hidden > 0 && (
        <button
          type="button"
          aria-expanded={isExpanded}
          className="self-start text-xs text-muted hover:text-foreground"
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? t('Show fewer') : t('Show {hidden} more', { hidden })}
        </button>
      )}
    </PrSidebarSection>
  )
}

function CheckRow({ check }: { check: PrCheck }) {
  const { projectId } = usePrScope()
  // Null if the URL yields no run id. The row then has no button for the run, but its name can
  // still be a link.
  const runId = parseActionsRunId(check.url)
  // The pull request stays open below, and is visible again when the run is closed.
  const openRun = () => useAppStore.getState().openGitHubActions(projectId, String(runId))
  return (
    <li className="flex items-start gap-2">
      <CiCheckIcon check={check} className="mt-0.5 size-4" />
      <div className="min-w-0 flex-1">
        {check.url ? (
          <button
            type="button"
            title={check.name}
            aria-label={t('Open the check {name}', { name: check.name })}
            className="block max-w-full truncate text-left text-sm hover:underline"
            onClick={() => openExternalWithToast(check.url)}
          >
            {check.name}
          </button>
        ) : (
          <span className="block truncate text-sm">{check.name}</span>
        )}
        <CiCheckStatusLabel check={check} />
      </div>
      {runId !== null && (
        <IconButton size="sm" label={t('Show the run of {name}', { name: check.name })} onPress={openRun}>
          <Workflow />
        </IconButton>
      )}
    </li>
  )
}
