import { runGit } from './git.ts'
import { changesBetween } from './restoreFiles.ts'

type Move = { from: string; to: string }

/** How many reflog entries to read, starting with the newest. This is enough for a day of rebases. */
const NEWEST = 500
const MOVE = /^(checkout|merge|pull|rebase|reset)\b/
/**
 * Matches reflog entries for steps of a rebase that apply one of the branch's own commits again. The other
 * steps check out commits from elsewhere.
 */
const OWN_COMMIT = /^[^:]*\((pick|reword|edit|squash|fixup|continue)\)/

/**
 * Returns the files that a pull, a rebase or a switch of branches brought to the folder between `since` and
 * `until`, and that weren't changed after that. Neither the agent nor the user has written these.
 */
export async function movedFiles(
  folder: string,
  { since, until, tree }: { since: string; until: string; tree: string },
): Promise<Set<string>> {
  const moved = new Set<string>()
  for (const { from, to } of await movesOfHead(folder, since, until)) {
    const [brought, changedSince] = [
      await changesBetween(folder, from, to),
      await changesBetween(folder, to, tree),
    ]
    const isOther = new Set(changedSince.map(({ path }) => path))
    for (const { path } of brought) if (!isOther.has(path)) moved.add(path)
  }
  return moved
}

async function movesOfHead(folder: string, since: string, until: string): Promise<Move[]> {
  const args = [
    'log',
    '--walk-reflogs',
    `--max-count=${NEWEST}`,
    '--date=unix',
    '--format=%H %gd %gs',
    'HEAD',
  ]
  const { exitCode, output } = await runGit(folder, args)
  // Before the first commit, there is no reflog.
  if (exitCode !== 0) return []
  const entries = output
    .toString()
    .split('\n')
    .flatMap((line) => {
      const [, commit = '', seconds = '', what = ''] = /^(\w+) .*@\{(\d+)\} (.*)$/.exec(line) ?? []
      return commit ? { commit, at: Number(seconds), what } : []
    })
  // Git stores times in whole seconds.
  const [first, last] = [since, until].map((time) => Math.floor(Date.parse(time) / 1000)) as [number, number]
  return entries.flatMap(({ commit: to, at, what }, index) => {
    const from = entries[index + 1]?.commit
    const isMove = MOVE.test(what) && !OWN_COMMIT.test(what) && at >= first && at <= last
    return isMove && from && from !== to ? { from, to } : []
  })
}
