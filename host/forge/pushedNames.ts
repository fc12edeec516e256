import { git } from '../git/git.ts'

/** The user's branches that are called something else where they are pushed, with the names that they have there. */
export async function readPushedNames(folder: string): Promise<ReadonlyMap<string, string>> {
  const format = '--format=%(refname)%00%(push)%00%(push:remotename)'
  const refs = (await git(folder, ['for-each-ref', format, 'refs/heads'])).split('\n').map((line) => {
    const [ref = '', push = '', remote] = line.split('\0')
    const place = `refs/remotes/${remote}/`
    return [ref.slice('refs/heads/'.length), push.startsWith(place) ? push.slice(place.length) : ''] as const
  })
  const own = new Set(refs.map(([name]) => name))
  // One that was begun at another branch, such as main, may still follow that, and isn't what it is known for.
  return new Map(refs.filter(([, theirs]) => theirs !== '' && !own.has(theirs)))
}
