import type { PrListSummary, PrSummary } from '../../../renderer/contracts/records/git/pullRequest.ts'
import { git, gitSucceeds, runGit } from '../../git/git.ts'

/** Leaves out other people's pull requests whose branch merely has the same name as one of the user's. */
export async function leaveOutNamesakes(
  folder: string,
  listed: readonly PrListSummary[],
): Promise<PrListSummary[]> {
  const others = listed.filter(({ pr }) => pr.viewerDidAuthor === false && !pr.isCrossRepository)
  if (others.length === 0) return [...listed]
  const format = '--format=%(refname)%00%(objectname)%00%(upstream)'
  const places = others.map(({ headBranch }) => `refs/heads/${headBranch}`)
  const branches = new Map(
    (await git(folder, ['for-each-ref', format, ...places])).split('\n').map((line) => {
      const [ref = '', commit, followed = ''] = line.split('\0')
      return [ref, { commit, followed }]
    }),
  )

  async function isNamesake({ headBranch, pr }: PrListSummary): Promise<boolean> {
    const ref = `refs/heads/${headBranch}`
    const own = branches.get(ref)
    if (!own || own.commit === pr.headSha || own.followed.endsWith(`/${headBranch}`)) return false
    if (pr.state !== 'open' && pr.state !== 'draft') return !(await sharesWork(folder, ref, pr))
    // Agents often push without setting an upstream branch, so look for a remote branch of the same name.
    const pushed = `refs/remotes/${pr.source?.remote ?? 'origin'}/${headBranch}`
    return !(await gitSucceeds(folder, ['merge-base', '--fork-point', pushed, ref]))
  }
  const namesakes = new Set<PrListSummary>()
  for (const one of others) if (await isNamesake(one)) namesakes.add(one)
  return listed.filter((one) => !namesakes.has(one))
}

/**
 * Whether the branch contains commits of the pull request that aren't in its base. Commits that were merged
 * into the base don't count: every branch created since then has them.
 */
async function sharesWork(folder: string, branch: string, pr: PrSummary): Promise<boolean> {
  const shared = await runGit(folder, ['merge-base', branch, pr.headSha])
  if (shared.exitCode !== 0) return false
  const base = `refs/remotes/${pr.source?.remote ?? 'origin'}/${pr.baseBranch}`
  const commit = shared.output.toString('utf8').trim()
  const { exitCode, output } = await runGit(folder, ['rev-list', '--max-count=1', commit, `^${base}`, '--'])
  return exitCode === 0 && output.length > 0
}
