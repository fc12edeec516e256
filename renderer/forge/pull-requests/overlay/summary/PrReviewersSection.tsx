/*
 * Lists the reviewers of a pull request and, if the account may request reviews, lets the viewer
 * add or withdraw requests. The rows are derived from the loaded details on each render, so a
 * change becomes visible through the reload that `run` starts after a successful action. The
 * picker owns its open state and its query, searches while it is open, and hands the chosen
 * candidate back through `onPick`. The rows and the picker share one `disabled` flag, so a pending
 * action blocks both.
 */
import { UserRoundPlus, X } from 'lucide-react'
import { useState } from 'react'
import type { ProcedureResult } from '../../../../contracts/procedures/catalogue.ts'
import type { PrRequestedReviewer } from '../../../../contracts/records/git/pullRequest.ts'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../../../frame/controls/PixelLoader.tsx'
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { useLoaded } from '../../../../frame/util/useLoaded.ts'
import { forgePullRequestApi } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { PrAuthorAvatar } from '../../parts/PrAuthorAvatar.tsx'
import { reviewLook } from '../../parts/reviewState.tsx'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails } from '../../scope/usePrSummary.ts'
import { PICKER_ROW, PickerSurface } from './PickerSurface.tsx'
import { PrSidebarSection } from './PrSidebarSection.tsx'
import { buildReviewerRows, type ReviewerRow } from './reviewerRows.ts'
import { usePrForgeAction } from './usePrForgeAction.ts'

/**
 * Both types are derived from the contract of the search procedure, so a change to its result
 * shows up here at compile time.
 */
type Found = ProcedureResult<'forgeListPrReviewerCandidates'>
type Candidate = Found['reviewers'][number]

export function PrReviewersSection() {
  const { cacheKey, scoped, readOnly, loading } = usePrScope()
  const details = usePrDetails(cacheKey)
  const { isPending, run } = usePrForgeAction()
  const requested = details?.requestedReviewers ?? []
  // While the details are missing, the empty lists give no rows. The author's login is passed
  // along because authors can appear among the reviews of their own pull request, and they
  // shouldn't get a row.
  const rows = buildReviewerRows(requested, details?.reviews ?? [], details?.author?.login)
  // Comparing with `true` also covers a missing scope, which counts as not being allowed.
  const mayRequest = scoped?.capabilities.reviewRequests === true
  const disabled = readOnly || loading || isPending
  // Viewers who may not request reviews see the section only if it has rows. Those who may see it
  // even when empty, because it holds the picker. The return has to stay below the hooks, so that
  // they run in the same order on each render.
  if (!mayRequest && rows.length === 0) return null

  // One call takes both additions and removals, so the unused list is sent empty. The promise is
  // returned because the picker waits for it to decide whether to close.
  const request = ({ id, login, team }: Candidate) =>
    run((api, on) => api.requestReviewers({ ...on, add: [{ id, login, ...(team && { team }) }], remove: [] }))
  const withdraw = ({ id, login }: PrRequestedReviewer) =>
    run((api, on) => api.requestReviewers({ ...on, add: [], remove: [{ id, login }] }))
  return (
    <PrSidebarSection
      title={t('Reviewers')}
      action={
        mayRequest && (
          <PrReviewerPicker
            requested={requested}
            authorLogin={details?.author?.login}
            disabled={disabled}
            onPick={request}
          />
        )
      }
    >
      {rows.length === 0 ? (
        <p className="text-sm text-muted">{t('Nobody yet')}</p>
      ) : (
        <ul className="flex flex-col gap-1">
          {rows.map((row) => (
            <ReviewerLine
              key={row.login}
              row={row}
              disabled={disabled}
              onRemove={mayRequest ? withdraw : undefined}
            />
          ))}
        </ul>
      )}
    </PrSidebarSection>
  )
}

type LineProps = {
  row: ReviewerRow
  disabled: boolean
  /**
   * If undefined, the row has no remove button.
   */
  onRemove: ((reviewer: PrRequestedReviewer) => unknown) | undefined
}

/**
 * Only a row with an open request can be removed; somebody who has merely reviewed has nothing to
 * withdraw. The button is hidden by opacity instead of being left out, so it can still receive
 * keyboard focus, which then reveals it. On touch screens, where there is no hovering, it stays
 * visible.
 */
function ReviewerLine({ row: { login, author, state, requested }, disabled, onRemove }: LineProps) {
  // Somebody who was asked but hasn't reviewed has no state, and their row shows no icon.
  const look = state === undefined ? undefined : reviewLook(state)
  return (
    <li className="group flex min-h-7 items-center gap-2 text-sm">
      <PrAuthorAvatar author={author} />
      <span title={login} className="min-w-0 flex-1 truncate">
        {login}
      </span>
      {requested && onRemove && (
        <IconButton
          size="sm"
          label={t('Remove {login}', { login })}
          isDisabled={disabled}
          className="opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100"
          onPress={() => onRemove(requested)}
        >
          <X />
        </IconButton>
      )}
      {look && (
        <span role="img" aria-label={t(look.label)} title={t(look.label)}>
          <look.Icon aria-hidden className={`size-4 ${look.tone}`} />
        </span>
      )}
    </li>
  )
}

const SEARCH_DELAY_MS = 250
/**
 * Replaces the results after a failed search. Since it is an object and not undefined, the picker
 * says that nobody matches instead of showing a loader or names from an earlier query.
 */
const NOBODY: Found = { reviewers: [], truncated: false }

/** Searches reviewers on the forge, debounced. Keeps the previous results until new ones arrive. */
function useReviewerCandidates(isOpen: boolean, query: string) {
  const { scoped, location: projectLocation, prNumber } = usePrScope()
  // The `!` depends on the key passed to `useLoaded` below, which is `false` as long as there is
  // no scope. An empty query is left out of the request.
  const search = () =>
    forgePullRequestApi(scoped!).reviewerCandidates({ projectLocation, prNumber, ...(query && { query }) })
  // The query is part of the key, so each change leads to a new search. Typed text waits 250 ms,
  // while an empty query, as when the picker is first opened, is searched without delay.
  const { value, error, isLoading } = useLoaded<Found>(
    isOpen && scoped !== undefined && [projectLocation, prNumber, query],
    search,
    { delayMs: query ? SEARCH_DELAY_MS : 0, keepsFormer: true, onFailure: showFailure },
  )
  // An open picker without a scope counts as loading, so it shows the loader although no search
  // can have started yet.
  return { found: error === undefined ? value : NOBODY, isLoading: isLoading || (isOpen && !scoped) }
}

type PickerProps = {
  requested: readonly PrRequestedReviewer[]
  authorLogin: string | undefined
  disabled: boolean
  /**
   * Resolves to whether the request succeeded.
   */
  onPick: (candidate: Candidate) => Promise<boolean>
}

function PrReviewerPicker({ requested, authorLogin, disabled, onPick }: PickerProps) {
  const [isOpen, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  const { found, isLoading } = useReviewerCandidates(isOpen, query)
  // Leaves out people and teams that are already requested, compared by id, and the author,
  // compared by login regardless of case: 'Robin' and 'robin' are the same person. If the author
  // is unknown, nobody is left out on that account. The filter runs after the search, so a search
  // with results can still end in "No matching reviewers."
  const offered = (found?.reviewers ?? []).filter(
    ({ id, login }) =>
      !requested.some((one) => one.id === id) && login.toLowerCase() !== authorLogin?.toLowerCase(),
  )
  function changeOpen(next: boolean): void {
    setOpen(next)
    if (!next) setQuery('')
  }
  async function pick(candidate: Candidate): Promise<void> {
    // The picker stays open if the request fails, so that the viewer can try again or choose
    // somebody else.
    if (await onPick(candidate)) setOpen(false)
  }
  return (
    <PickerSurface
      label={t('Request a review')}
      searchLabel={t('Search people and teams')}
      isOpen={isOpen}
      onOpenChange={changeOpen}
      query={query}
      onQueryChange={setQuery}
      isTruncated={found?.truncated === true}
      trigger={
        <IconButton size="sm" label={t('Request a review')} tooltip={false} isDisabled={disabled}>
          <UserRoundPlus />
        </IconButton>
      }
    >
      {isLoading && !found && (
        <div className="grid place-items-center p-3 text-muted">
          <PixelLoader size="xs" />
        </div>
      )}
      {found && offered.length === 0 && (
        <p className="p-2 text-sm text-muted">{t('No matching reviewers.')}</p>
      )}
      {offered.map((candidate) => (
        <button
          key={candidate.id}
          type="button"
          disabled={disabled}
          className={PICKER_ROW}
          onClick={() => void pick(candidate)}
        >
          <PrAuthorAvatar
            author={{
              login: candidate.login,
              ...(candidate.avatarUrl && { avatarUrl: candidate.avatarUrl }),
            }}
          />
          <span className="flex min-w-0 flex-1 flex-col">
            <span className="truncate">{candidate.login}</span>
            {candidate.name && <span className="truncate text-xs text-muted">{candidate.name}</span>}
          </span>
          {candidate.team && (
            <span className="rounded-sm bg-default px-1 text-2xs text-muted">{t('Team')}</span>
          )}
        </button>
      ))}
    </PickerSurface>
  )
}
