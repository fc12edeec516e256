import { git } from '../git/git.ts'

/** Maps local branches to their names on the remote, where these differ. */
export async function readPushedNames(folder: string): Promise<ReadonlyMap<string, string>> {
  const format = '--format=%(refname)%00%(push)%00%(push:remotename)'
  const refs = (await git(folder, ['for-each-ref', format, 'refs/heads'])).split('\n').map((line) => {
    const [ref = '', push = '', remote] = line.split('\0')
    const place = `refs/remotes/${remote}/`
    return [ref.slice('refs/heads/'.length), push.startsWith(place) ? push.slice(place.length) : ''] as const
  })
  const own = new Set(refs.map(([name]) => name))
  // Leave out names that another local branch has. A branch that was created from `main` may still track the
  // remote `main`, which belongs to the local `main`.
  return new Map(refs.filter(([, theirs]) => theirs !== '' && !own.has(theirs)))
}
