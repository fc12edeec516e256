/*
 * Collects what the parts of the pull request overlay share and hands it down through a React
 * context. `usePrOverlayScope` first checks that the worktree is still listed, then loads the
 * content. The content's source decides where the viewed marks are kept, and its cache key selects
 * the files and diff from the git status store. Effects bring the marks up to date when that data
 * changes. The result belongs in `PrOverlayScopeProvider`, because `usePrScope` reads it from
 * there and throws without it.
 */
import { createContext, use, useEffect } from 'react'
import { gitReviewPanelKey } from '../../../git/useGitReviewActionStore.ts'
import type { PrSource } from '../../../contracts/records/git/pullRequest.ts'
import { locationAtPath, type ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { t } from '../../../frame/text/t.ts'
import { prSourceKey } from '../../../state/git/pullRequests/pullRequestApi.ts'
import { targetPrKey } from '../../../state/git/prKeys.ts'
import { useReadOnlyReason } from '../../../projects/machines/useHostRight.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import type { PrReviewContext } from '../../../state/panels/panelState.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { type PrActions, usePrActions } from '../actions/usePrActions.ts'
import { buildChangedFileEntries } from '../overlay/changes/changedFiles.ts'
import { splitRawDiffByFile } from '../overlay/changes/rawDiff.ts'
import { type PrContentState, usePrContent } from './usePrContent.ts'
import { type PrViewedFiles, usePrViewedFiles } from './usePrViewedFiles.ts'

/** The repository of a pull request, with the account to access it. Some actions need an account. */
export type ScopedPrSource = PrSource & Required<Pick<PrSource, 'account'>>

/** The pull request that is open in the overlay, shared by all its parts. */
export type PrOverlayScope = Pick<
  PrContentState,
  'cacheKey' | 'draftKey' | 'source' | 'headSha' | 'loading' | 'loadError' | 'cached' | 'contentReady'
> & {
  projectId: string
  prKey: string
  prNumber: number
  location: ProjectLocation
  worktreePath?: string | undefined
  scoped: ScopedPrSource | undefined
  readOnlyReason: string | undefined
  /** True while the data may be outdated, and on devices that aren't allowed to change anything. */
  readOnly: boolean
  reload: () => void
  onClose: () => void
  actions: PrActions
  viewed: PrViewedFiles
  viewedLabel: string
}

type Input = {
  project: Project
  prNumber: number
  prKey: string
  worktreePath?: string | undefined
  skipLocalSync?: boolean | undefined
}

/**
 * The default is undefined rather than an empty scope, so that `usePrScope` can tell that a
 * provider is missing.
 */
const ScopeContext = createContext<PrOverlayScope | undefined>(undefined)
export const PrOverlayScopeProvider = ScopeContext

export function usePrScope(): PrOverlayScope {
  const scope = use(ScopeContext)
  if (!scope) throw new Error('No pull request around this component.')
  return scope
}

/**
 * Fills in for the location while no pull request is open, because the hooks below run on each
 * render and need a value.
 */
const NO_PROJECT_LOCATION: ProjectLocation = { kind: 'posix', path: '/' }

export function usePrOverlayScope(input: Input | undefined, onClose: () => void): PrOverlayScope | undefined {
  // Hooks can't be called conditionally, so a missing input becomes empty values here and
  // `isPresent` tells the hooks to stay idle. The early return has to stay below the last hook.
  const { project, prNumber = 0, prKey = '' } = input ?? {}
  const projectId = project?.id ?? ''
  const location = project?.location ?? NO_PROJECT_LOCATION
  const isPresent = input !== undefined
  const readOnlyReason = useReadOnlyReason(project?.remoteServerId)
  const worktreePath = useWorktreeThatIsThere(projectId, input?.worktreePath)

  const content = usePrContent({ projectId, prKey, prNumber, location, enabled: isPresent })
  const { source, cacheKey, headSha, browserOnline } = content
  const scoped = forgeSourceOf(source)
  // Needs an account, a repository and a forge that supports viewed files. If one of them is
  // missing, this is undefined and `usePrViewedFiles` keeps the marks on this device.
  const onForge =
    isPresent && scoped?.capabilities.viewedFiles
      ? {
          projectLocation: location,
          prNumber,
          forgeAccount: scoped.account,
          forgeRepository: scoped.repository,
        }
      : undefined
  // Without a source key, the marks are stored per project: project `p1` and number 7 give
  // `project:p1#7`.
  const viewed = usePrViewedFiles(prViewedScopeKey(source, projectId, prNumber), onForge)

  // Refreshes the marks together with the content. The actions call this too, through `onRefresh`.
  function reload(): void {
    viewed.refresh()
    content.reload()
  }
  const actions = usePrActions({
    projectLocation: location,
    projectId,
    prKey: isPresent ? prKey : undefined,
    localSyncLocation: worktreePath === undefined ? undefined : locationAtPath(location, worktreePath),
    checkoutKey: gitReviewPanelKey(projectId, worktreePath),
    skipLocalSync: input?.skipLocalSync,
    onRefresh: reload,
  })

  const files = useGitStatusStore((state) => state.prFiles[cacheKey])
  const diff = useGitStatusStore((state) => state.prDiffs[cacheKey])
  const { cacheMatchesSource } = content
  // Completes marks that were made before the diff was loaded. `absorb` is only set for marks on
  // this device. `viewed` is a new object on each render, so as a dependency it would run this
  // effect every time. If no mark can be completed, `absorb` writes nothing, so this doesn't cause
  // another render.
  useEffect(() => {
    if (!isPresent || !cacheMatchesSource || !files || !viewed.absorb) return
    const entries = buildChangedFileEntries(files, splitRawDiffByFile(diff ?? ''))
    viewed.absorb(entries.map(({ file: { path }, fingerprint }) => ({ path, fingerprint })))
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- only these are compared with the marks
  }, [isPresent, cacheMatchesSource, files, diff])
  // `onForge` is also a new object on each render. Comparing it with undefined gives a boolean
  // that only changes when the storage switches between this device and the host.
  useEffect(() => {
    if (isPresent) viewed.refresh()
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- runs when the marks may have changed
  }, [isPresent, cacheKey, headSha, browserOnline, onForge === undefined])

  if (!input) return undefined
  return {
    ...content,
    projectId,
    prKey,
    prNumber,
    location,
    worktreePath,
    scoped,
    readOnlyReason,
    readOnly: !content.reviewReady || readOnlyReason !== undefined,
    reload,
    onClose,
    actions,
    viewed,
    viewedLabel: viewedLabelOf(viewed.storage),
  }
}

/**
 * An empty account or repository counts as missing. The check of the account is what justifies the
 * cast.
 */
export const forgeSourceOf = (source: PrSource | undefined): ScopedPrSource | undefined =>
  source?.account && source.repository ? (source as ScopedPrSource) : undefined

/** The key under which this device stores which files of a pull request the user has viewed. */
const prViewedScopeKey = (source: PrSource | undefined, projectId: string, prNumber: number) =>
  `${prSourceKey(source) ?? `project:${projectId}`}#${prNumber}`

function viewedLabelOf(storage: PrViewedFiles['storage']): string {
  if (storage === 'forge') return t('Viewed files are marked on the code forge.')
  if (storage === 'host') return t('Viewed files are marked for all your devices.')
  return t('Viewed files are marked on this device.')
}

/**
 * Lets differently written paths match: `C:\Work\App\` and `c:/work/app` both become
 * `c:/work/app`.
 */
const comparable = (path: string) => path.replaceAll('\\', '/').replace(/\/+$/, '').toLowerCase()

/** Returns the worktree, or undefined if it was removed. The review then continues without one. */
function useWorktreeThatIsThere(projectId: string, worktreePath: string | undefined): string | undefined {
  const isMissing = useGitStatusStore((state) => {
    // An absent or empty list doesn't prove that the worktree is gone, so the path is kept until
    // at least one worktree is listed.
    const worktrees = state.worktrees[projectId] ?? []
    const isListed = ({ path }: { path: string }) => comparable(path) === comparable(worktreePath ?? '')
    return worktreePath !== undefined && worktrees.length > 0 && !worktrees.some(isListed)
  })
  // Returning undefined only affects this hook's caller. The panel store still holds the path, so
  // it is removed there as well.
  useEffect(() => {
    if (isMissing) leaveWorktree(projectId)
  }, [isMissing, projectId])
  return isMissing ? undefined : worktreePath
}

function leaveWorktree(projectId: string): void {
  const { prReviewContext: context, setPrReviewContext } = usePanelStore.getState()
  // The context may have moved on to another project or already be without a worktree. Then it
  // must stay as it is.
  if (!context?.worktreePath || context.projectId !== projectId) return
  // The key may depend on the worktree, so it is computed from the old path before that is
  // dropped. Otherwise, the context would no longer say which pull request it means.
  const { worktreePath, ...others } = context
  const rest: PrReviewContext = { ...others, prKey: context.prKey ?? targetPrKey(projectId, worktreePath) }
  setPrReviewContext(rest)
}
