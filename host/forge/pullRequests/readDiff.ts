import { randomUUID } from 'node:crypto'
import { checkRef, checkRemote } from '../../git/checkNames.ts'
import { git } from '../../git/git.ts'
import { HostError } from '../../http/hostError.ts'
import { type ForgeReach, refuse } from '../reachForge.ts'

const ACCEPT = 'application/vnd.github.diff'
/** As the forge prints it, whatever the user's settings ask for. */
const DIFF = [
  'diff',
  '--no-ext-diff',
  '--no-textconv',
  '--src-prefix=a/',
  '--dst-prefix=b/',
  '--find-renames',
]

/** Everything that a pull request changes, as git prints it. */
export async function readDiff(forge: ForgeReach, number: number): Promise<string> {
  const path = `repos/${forge.repository}/pulls/${number}`
  try {
    return await forge.rest(path, { accept: ACCEPT })
  } catch (error) {
    // The forge prints no diff above some size. The commits are to be had all the same.
    if (!(error instanceof HostError && error.code === 'forge_http_406')) throw error
  }
  const { state, base } = JSON.parse(await forge.rest(path)) as {
    state: string
    base: { ref: string; sha: string }
  }
  // Once merged, the branch has the same changes, if it is still there.
  return diffByGit(forge, number, state === 'open' ? `refs/heads/${base.ref}` : base.sha)
}

async function diffByGit({ folder, remote }: ForgeReach, number: number, base: string): Promise<string> {
  // Two windows may ask at once, and each removes its own.
  const own = `refs/quorvane/pull/${number}/${randomUUID()}`
  const wanted = [`+refs/pull/${number}/head:${own}/head`, `+${checkRef(base)}:${own}/base`]
  await git(folder, [
    'fetch',
    '--quiet',
    '--no-tags',
    // Where the remote is mirrored, the user's own branch would be replaced as well.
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
