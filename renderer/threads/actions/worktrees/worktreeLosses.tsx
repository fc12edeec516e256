import { LoaderCircle } from 'lucide-react'
import { useEffect } from 'react'
import type { ProcedureResult } from '../../../contracts/procedures/catalogue.ts'
import type { OnlyHere } from '../../../contracts/records/git/onlyHere.ts'
import { type ProjectLocation, projectLocationPath } from '../../../contracts/records/projects/location.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { FileNames } from '../../../frame/controls/FileNames.tsx'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { NamedList } from '../../../frame/controls/NamedList.tsx'
import { callHost } from '../../../runtime/bridge.ts'
import {
  isProcedureRefused,
  isTransientHostError,
  RemoteRequestError,
} from '../../../runtime/client/errors.ts'
import { pathBaseName } from '../../../runtime/values/fileTypes.ts'
import {
  endFolderPrograms,
  type FolderProgram,
  listFolderPrograms,
  stoppedPrograms,
} from '../../../terminal/shell/folderPrograms.ts'
import { HostCallUnavailableError } from '../../../runtime/hostCallUnavailable.ts'

/*
 * Finds and shows what is lost when worktrees are deleted. The user is always asked about this, even if they
 * have disabled other questions: agreeing to delete conversations says nothing about files.
 */

type Losses = {
  /** Files with uncommitted changes, and nested worktrees that have some. */
  changes: readonly string[]
  /** Nested repositories with work that exists nowhere else. */
  repositories: readonly string[]
  /** Files and folders that git ignores, and so has nothing of. */
  ignored: readonly string[]
  /** What is lost for good. Undefined if the host keeps the whole folder for some time. */
  lost?: readonly string[]
  /** Whether the host keeps a copy of the changes. Older hosts don't. */
  isCopied: boolean
  /** What runs in the terminals of the worktrees, and ends with them. */
  programs: readonly FolderProgram[]
  /** Why the host couldn't search for uncommitted work. */
  failure?: string
}

/**
 * A search for uncommitted work. Its result is shown in the question whether to delete the worktree. Users
 * who answer before the result is there are asked again if anything would be lost.
 */
export type LossSearch = {
  id: string
  found: Promise<Losses>
  noteShown(): void
  isShown(): boolean
}

let searches = 0

/** `merged` is the worktree whose changes will be committed and merged before it is deleted, if there is one. */
export function searchForLosses(worktrees: readonly ProjectLocation[], merged?: ProjectLocation): LossSearch {
  const findIn = (worktree: ProjectLocation) => findLosses(worktree, worktree === merged)
  const found = Promise.all(worktrees.map(findIn)).then((all): Losses => {
    const [failure] = all.flatMap((losses) => losses.failure ?? [])
    // Show the worktree with each file, because several worktrees may have files with the same path.
    const places = worktrees.map((worktree) =>
      worktrees.length > 1 ? `${pathBaseName(projectLocationPath(worktree))}: ` : '',
    )
    const namesOf = (kind: 'changes' | 'repositories' | 'ignored' | 'lost') =>
      all.flatMap((losses, index) => (losses[kind] ?? []).map((name) => places[index]! + name))
    return {
      changes: namesOf('changes'),
      repositories: namesOf('repositories'),
      ignored: namesOf('ignored'),
      ...(all.some(({ lost }) => lost) && { lost: namesOf('lost') }),
      isCopied: all.every(({ isCopied }) => isCopied),
      programs: all.flatMap(({ programs }) => programs),
      ...(failure !== undefined && { failure }),
    }
  })
  found.catch(() => undefined) // The deletion reports this error.
  let isShown = false
  return {
    id: `losses-${(searches += 1)}`,
    found,
    noteShown: () => void (isShown = true),
    isShown: () => isShown,
  }
}

/**
 * Returns whether the worktrees may be deleted, and ends what runs in their terminals. Asks the user if
 * uncommitted work might be lost or a program would end, unless an earlier question has already listed that.
 * Rejects if the host can't be reached.
 */
export async function confirmLosses(search: LossSearch): Promise<boolean> {
  const isAgreed = search.isShown() || (await askAboutLosses(search))
  if (isAgreed) await endFolderPrograms((await search.found).programs)
  return isAgreed
}

async function askAboutLosses(search: LossSearch): Promise<boolean> {
  const { changes, repositories, lost = [], programs, failure } = await search.found
  const isHarmless = [changes, repositories, lost, programs].every((each) => each.length === 0)
  if (isHarmless && failure === undefined) return true
  return askToConfirm({
    title: t('Delete worktree?'),
    body: (
      <div className="flex flex-col gap-2">
        <WorktreeLosses search={search} />
        <p>{branchStays()}</p>
      </div>
    ),
    confirmLabel: t('Delete worktree'),
  })
}

/** Lists what isn't in git, and what of it would be lost, in the question whether to delete worktrees. */
export function WorktreeLosses({ search }: { search: LossSearch }) {
  const { value, error } = useLoaded(search.id, () => search.found)
  useEffect(() => {
    if (value) search.noteShown()
  }, [search, value])
  if (error) return null // The deletion fails for the same reason, and shows it.
  if (!value) {
    return (
      <p className="flex items-center gap-2">
        <LoaderCircle className="size-3.5 shrink-0 animate-spin" />
        {t('Looking for uncommitted work…')}
      </p>
    )
  }
  const { changes, repositories, ignored, lost, isCopied, programs, failure } = value
  const count = changes.length
  const others = [...new Set([...repositories, ...ignored])]
  return (
    <div className="flex flex-col gap-2 wrap-anywhere">
      {count > 0 && (
        <div>
          <p>
            {t(
              '{count, plural, one {Uncommitted changes to this file will be deleted too:} other {Uncommitted changes to these # files will be deleted too:}}',
              { count },
            )}
          </p>
          <FileNames names={changes} />
          {lost && isCopied && <p>{t('A copy is kept for 30 days, except for very large files.')}</p>}
        </div>
      )}
      {!lost && others.length > 0 && (
        <div>
          <p>{t('These are not in git:')}</p>
          <FileNames names={others} />
        </div>
      )}
      {lost && lost.length > 0 && (
        <div>
          <p>{t("Quorvane can't keep a copy of these, so they will be permanently lost:")}</p>
          <FileNames names={lost} />
        </div>
      )}
      {!lost && count + others.length > 0 && (
        <p>{t('The whole folder is kept for 30 days, or until the disk is almost full.')}</p>
      )}
      {failure !== undefined && (
        <p>
          {t('More work may be lost than is listed here, because the check failed: {reason}', {
            reason: failure,
          })}
        </p>
      )}
      {count + (lost ?? others).length === 0 && failure === undefined && (
        <p>{t('Everything in it is committed.')}</p>
      )}
      <NamedList heading={stoppedPrograms()} names={programs.map(({ name }) => name)} />
    </div>
  )
}

export const branchStays = () => t('A branch is kept if its commits exist nowhere else.')

/**
 * The kinds of uncommitted work that the host copies before it deletes a worktree. `worktrees` are those that
 * were created inside it, usually by an agent's helpers.
 */
const COPIED: readonly OnlyHere['kind'][] = ['changes', 'worktrees']

async function findLosses(projectLocation: ProjectLocation, isMerged: boolean): Promise<Losses> {
  const programs = await listFolderPrograms(projectLocation)
  const nothing = { changes: [], repositories: [], ignored: [], isCopied: true, programs }
  try {
    const found = await lookInside(projectLocation)
    const { onlyHere, repositories, changesOutside = [], ignored = [] } = found
    // Older hosts delete the folder, and don't say what is lost with it.
    const lost = found.ignored ? found.lost : repositories
    const rest = { ignored, programs, ...(lost && { lost }) }
    if (!onlyHere) {
      const { staged, unstaged } = await callHost('getGitStatus', { projectLocation })
      const inside = isMerged ? [] : [...staged, ...unstaged].map(({ path }) => path)
      const changes = new Set([...inside, ...changesOutside])
      return { ...rest, changes: [...changes], repositories, isCopied: false }
    }
    const pathsOf = (areCopied: boolean) =>
      onlyHere.flatMap(({ kind, paths }) => (COPIED.includes(kind) === areCopied ? paths : []))
    // The commit contains all changes in the project's folder, which may be a part of the worktree.
    const committed = onlyHere.flatMap(({ kind, paths }) => (isMerged && kind === 'changes' ? paths : []))
    const isLeft = (path: string) => !committed.includes(path) || changesOutside.includes(path)
    return {
      ...rest,
      ...(lost && { lost: lost.filter(isLeft) }),
      changes: pathsOf(true).filter(isLeft),
      repositories: pathsOf(false),
      isCopied: true,
    }
  } catch (error) {
    // If the host can't be reached, don't assume that nothing would be lost: the request to delete may reach
    // it a moment later.
    if (isTransientHostError(error)) throw error
    if (isNothingThere(error)) return nothing
    // Git has failed, for example because its index is damaged. The worktree can still be deleted, but the
    // question must not claim that nothing would be lost.
    return { ...nothing, failure: translateErrorMessage(error) }
  }
}

async function lookInside(
  projectLocation: ProjectLocation,
): Promise<ProcedureResult<'gitListOwnWorkInside'>> {
  try {
    return await callHost('gitListOwnWorkInside', { projectLocation })
  } catch (error) {
    if (isUnknownToHost(error)) return { repositories: [] }
    throw error
  }
}

const isUnknownToHost = (error: unknown) =>
  error instanceof HostCallUnavailableError || isProcedureRefused(error)

/** Whether the worktree is already gone, or the host doesn't support git. */
const isNothingThere = (error: unknown) =>
  isUnknownToHost(error) || (error instanceof RemoteRequestError && error.status === 404)
