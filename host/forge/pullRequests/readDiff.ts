import { randomUUID } from 'node:crypto'
import { checkRef, checkRemote } from '../../git/checkNames.ts'
import { git } from '../../git/git.ts'
import { HostError } from '../../http/hostError.ts'
import { type ForgeReach, refuse } from '../reachForge.ts'

const ACCEPT = 'application/vnd.github.diff'
/** Options that produce the forge's diff format, regardless of the user's Git settings. */
const DIFF = [
  'diff',
  '--no-ext-diff',
  '--no-textconv',
  '--src-prefix=a/',
  '--dst-prefix=b/',
  '--find-renames',
]

export async function readDiff(forge: ForgeReach, number: number): Promise<string> {
  const path = `repos/${forge.repository}/pulls/${number}`
  try {
    return await forge.rest(path, { accept: ACCEPT })
  } catch (error) {
    // The forge returns 406 for large diffs. The commits can still be fetched and compared here.
    if (!(error instanceof HostError && error.code === 'forge_http_406')) throw error
  }
  const { state, base } = JSON.parse(await forge.rest(path)) as {
    state: string
    base: { ref: string; sha: string }
  }
  // After a merge, the base branch contains the same changes, or may be deleted.
  // Use the recorded base commit.
  return diffByGit(forge, number, state === 'open' ? `refs/heads/${base.ref}` : base.sha)
}

async function diffByGit({ folder, remote }: ForgeReach, number: number, base: string): Promise<string> {
  // Two windows may request the diff at once, so each uses and deletes its own refs.
  const own = `refs/quorvane/pull/${number}/${randomUUID()}`
  const wanted = [`+refs/pull/${number}/head:${own}/head`, `+${checkRef(base)}:${own}/base`]
  await git(folder, [
    'fetch',
    '--quiet',
    '--no-tags',
    // Ignore the remote's configured refspecs: in a mirror, these would overwrite the user's own branches.
    '--refmap=',
    '--no-write-fetch-head',
    '--',
    checkRemote(remote),
    ...wanted,
  ])
  try {
    return await git(folder, [...DIFF, `${own}/base...${own}/head`])
  } finally {
    await git(folder, ['update-ref', '--stdin'], { input: `delete ${own}/head\ndelete ${own}/base\n` })
  }
}

export function readCommitDiff({ rest, repository }: ForgeReach, commit: string): Promise<string> {
  if (!/^[0-9a-f]{7,64}$/i.test(commit)) {
    refuse('forge_commit_unknown', "This commit isn't part of the pull request.")
  }
  return rest(`repos/${repository}/commits/${commit}`, { accept: ACCEPT })
}
