import { createHash } from 'node:crypto'
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { hostForFolders, testFolder, type TestFolder } from './testRepository.ts'

/*
 * Runs random sequences of client requests in a folder whose files also change in between. Whatever a request
 * returns, no text may get lost that was in the folder, its index or a commit, and files that the request
 * isn't about must stay unchanged. For longer runs: QUORVANE_WALKS=200 QUORVANE_SEED=1000 npx vitest run
 * --project programs host/git/gitWalk.test.ts
 */

const FIRST = Number(process.env.QUORVANE_SEED ?? 1)
const WALKS = Number(process.env.QUORVANE_WALKS ?? 2)
const STEPS = 8

const { call } = hostForFolders()

const NAMES =
  'a.txt|b.txt|dir/c.txt|dir/d.txt|odd [x]*.txt|ü ñ.txt| lead|-dash|run.sh|new1|new2|dir/new3|deep/er/x|deep/er|.env|dir/.env|:colon|q"uote'.split(
    '|',
  )

type Random = ReturnType<typeof seededRandom>

function seededRandom(seed: number) {
  let state = seed
  const next = () => {
    state = Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) + 0x6d2b79f5
    return ((state ^ (state >>> 13)) >>> 0) / 2 ** 32
  }
  return {
    chance: (probability: number) => next() < probability,
    below: (limit: number) => Math.floor(next() * limit),
    pick: <T>(list: readonly T[]): T => list[Math.floor(next() * list.length)]!,
  }
}

/** Each file's type, and the id under which Git would store its contents. */
type Files = Map<string, string>
type State = { files: Files; index: Files; stored: ReadonlySet<string>; head: string }

it.each(Array.from({ length: WALKS }, (_, index) => FIRST + index))(
  'loses no content in random sequence %i of edits and Git requests',
  walk,
  300_000,
)

async function walk(seed: number): Promise<void> {
  const random = seededRandom(seed)
  const { mine, theirs } = makeClones()
  const log: string[] = []
  for (let step = 0; step < STEPS; step += 1) {
    for (let count = 1 + random.below(5); count > 0; count -= 1) log.push(change(mine, random))
    if (random.chance(0.4)) {
      attempt(theirs, 'pull', '--quiet', '--no-rebase')
      log.push(`theirs: ${change(theirs, random)}`)
      attempt(theirs, 'add', '--all', '--force', '--', '.', ':!nested')
      attempt(theirs, 'commit', '--quiet', '--message=theirs')
      attempt(theirs, 'push', '--quiet')
    }
    const isStopped = attempt(mine, 'ls-files', '--unmerged') !== ''
    const [name, payload, isAbout] = isStopped ? ABORT(mine) : chooseRequest(mine, random, `${seed}-${step}`)
    const before = look(mine)
    const answer: unknown = await call(name as never, payload as never).catch((error: Error) => error.message)
    log.push(`${name} ${JSON.stringify(payload)} → ${JSON.stringify(answer)}`)
    const after = look(mine)
    const moved = (answer as { path?: string } | undefined)?.path
    const faults = compare(
      mine,
      before,
      after,
      moved === undefined ? undefined : look(testFolder(moved)),
      isAbout,
    )
    expect(faults, `${log.join('\n')}\n`).toEqual([])
  }
}

function makeClones() {
  const [origin, mine, theirs] = [testFolder(), testFolder(), testFolder()]
  origin.git('init', '--quiet', '--bare', '--initial-branch=main')
  mine.git('clone', '--quiet', origin.path, '.')
  mine.git('switch', '--quiet', '--create', 'main')
  const names = NAMES.slice(0, 6)
  mine.write({
    ...Object.fromEntries(names.map((name) => [name, `${name}\n2\n3\n`])),
    'run.sh': '#!/bin/sh\n',
  })
  mine.write({ '.gitignore': '.env\n', '.env': 'mine' })
  for (const folder of [mine, theirs]) {
    if (folder === theirs) folder.git('clone', '--quiet', origin.path, '.')
    folder.git('config', 'user.name', 'Test')
    folder.git('config', 'user.email', 'test@example.com')
    if (folder === theirs) continue
    folder.git('add', '--all')
    folder.git('commit', '--quiet', '--message=first')
    folder.git('push', '--quiet', '--set-upstream', 'origin', 'main')
    folder.git('branch', 'feature')
  }
  return { mine, theirs }
}

function attempt(folder: TestFolder, ...args: string[]): string {
  try {
    return folder.git(...args)
  } catch {
    return ''
  }
}

let written = 0

/** Changes one file or its state in Git. Does nothing if that isn't possible. */
function change(folder: TestFolder, { below, pick }: Random): string {
  const [name, other] = [pick(NAMES), pick(NAMES)]
  const place = join(folder.path, name)
  const text = `1\n2 ${(written += 1)}\n3\n4\n`
  const prepare = (path: string) => mkdirSync(dirname(join(folder.path, path)), { recursive: true })
  const changes: [string, () => unknown][] = [
    ['write', () => (prepare(name), writeFileSync(place, text))],
    ['write', () => (prepare(name), writeFileSync(place, text))],
    ['write', () => (prepare(name), writeFileSync(place, text))],
    ['write an empty', () => (prepare(name), writeFileSync(place, ''))],
    ['remove', () => rmSync(place)],
    [
      'move',
      () => (
        prepare(other),
        lstatSync(join(folder.path, other), { throwIfNoEntry: false }) ??
          renameSync(place, join(folder.path, other))
      ),
    ],
    ['chmod', () => chmodSync(place, lstatSync(place).mode ^ 0o111)],
    ['link', () => (rmSync(place), symlinkSync(`to ${written}`, place))],
    [
      'make a folder of',
      () => (
        rmSync(place),
        mkdirSync(place),
        writeFileSync(join(place, 'in'), text),
        writeFileSync(join(place, '.env'), text)
      ),
    ],
    ['stage', () => folder.git('add', '--all', '--', `:(literal)${name}`)],
    ['stage', () => folder.git('add', '--all', '--', `:(literal)${name}`)],
    ['announce', () => folder.git('add', '--intent-to-add', '--', `:(literal)${name}`)],
    ['forget', () => folder.git('rm', '--quiet', '--cached', '--', `:(literal)${name}`)],
    ['overlook', () => folder.git('update-index', '--assume-unchanged', '--', name)],
  ]
  const [what, run] = changes[below(changes.length)]!
  try {
    run()
    return `${what} ${name}`
  } catch {
    return `(${what} ${name})`
  }
}

type Request = [name: string, payload: object, isAbout: (path: string) => boolean]
const all = () => true
const none = () => false

/** Aborting a merge or rebase removes the changes that it has brought, so any file may change. */
const ABORT = ({ location }: TestFolder): Request => ['gitAbortMerge', { worktreeLocation: location }, all]

function chooseRequest(folder: TestFolder, { below, chance, pick }: Random, id: string): Request {
  const projectLocation = folder.location
  const listed = folder.git('status', '--porcelain', '-z', '--untracked-files=all', '--no-renames')
  const changed = listed.split('\0').flatMap((line) => line.slice(3) || [])
  const filePath = changed.length > 0 ? pick(changed) : 'a.txt'
  // If a folder has replaced a file, a request about one of them also affects the other, because Git can't
  // stage both.
  const isFile = (path: string) =>
    path === filePath || filePath.startsWith(`${path}/`) || path.startsWith(`${filePath}/`)
  const shown = changed.filter(() => chance(0.5))
  const branch = folder.git('branch', '--show-current').trim()
  const preserveLocalChanges = chance(0.7)
  const requests: Request[] = [
    ['gitStage', { projectLocation, filePath }, isFile],
    ['gitUnstage', { projectLocation, filePath }, isFile],
    ['gitRevert', { projectLocation, filePath }, isFile],
    ['gitStageAll', { projectLocation }, all],
    ['gitUnstageAll', { projectLocation }, all],
    ['gitRevertAll', { projectLocation, shown }, (path) => shown.includes(path)],
    ['gitCommit', { projectLocation, message: id, addAll: true }, all],
    ['gitCommit', { projectLocation, message: id, addAll: true, shown }, all],
    ['gitCommit', { projectLocation, message: id, addAll: false }, all],
    [
      'gitSwitchBranch',
      { projectLocation, branch: branch === 'main' ? 'feature' : 'main', createNew: false },
      none,
    ],
    ['gitPull', { projectLocation, preserveLocalChanges }, none],
    ['gitPullRebase', { projectLocation, preserveLocalChanges }, none],
    ['gitSync', { projectLocation }, none],
    ['gitSyncRebase', { projectLocation }, none],
    [
      'gitPullFromSource',
      { worktreeLocation: projectLocation, sourceBranch: 'feature', preserveLocalChanges },
      none,
    ],
    [
      'gitPullFromSource',
      { worktreeLocation: projectLocation, sourceBranch: 'main', preserveLocalChanges },
      none,
    ],
    [
      'gitAddWorktree',
      {
        projectLocation,
        branch: `work-${id}`,
        createBranch: true,
        worktreeRoot: testFolder().path,
        transferUncommitted: true,
        keepChangesInSource: chance(0.4),
      },
      all,
    ],
  ]
  return requests[below(requests.length)]!
}

/** Returns the id of contents in Git, which is their hash. */
const idOf = (data: Buffer | string) =>
  createHash('sha1')
    .update(`blob ${Buffer.byteLength(data)}\0`)
    .update(data)
    .digest('hex')

const EMPTY = idOf('')

/** A rebase creates new commits, so compare only contents. */
const ONLY_TEXTS = ['--filter=object:type=blob', '--filter-provided-objects']

function look(folder: TestFolder): State {
  const files: Files = new Map()
  const walkThrough = (path: string) => {
    for (const name of readdirSync(join(folder.path, path))) {
      if (name === '.git') continue
      const inner = join(path, name)
      const place = join(folder.path, inner)
      const stats = lstatSync(place)
      if (stats.isDirectory()) walkThrough(inner)
      else if (stats.isSymbolicLink()) files.set(inner, `link ${idOf(readlinkSync(place))}`)
      else files.set(inner, `${stats.mode & 0o100 ? 'program' : 'file'} ${idOf(readFileSync(place))}`)
    }
  }
  walkThrough('')
  const index: Files = new Map()
  for (const entry of folder.git('ls-files', '--stage', '-z').split('\0')) {
    const [, mode, id, side, path] = /^(\d+) (\w+) (\d)\t(.+)$/s.exec(entry) ?? []
    // Files that were only announced with `git add -N` have an empty entry in the index. Ignore the mode of
    // such an entry, and the whole entry if the file was deleted.
    const isVoid = id === EMPTY && !files.has(path ?? '')
    if (path !== undefined && side === '0' && !isVoid) index.set(path, `${id === EMPTY ? '' : mode} ${id}`)
  }
  // Count a text as kept if a commit or a safety copy contains it. A thread's checkpoint isn't enough,
  // because users couldn't search it for a lost file.
  const refs = ['--exclude=refs/quorvane/*', '--all', '--glob=refs/quorvane/copies', 'HEAD']
  const stashes = attempt(folder, 'stash', 'list', '--format=%H').split('\n').filter(Boolean)
  const objects = folder.git('rev-list', '--objects', ...ONLY_TEXTS, ...refs, ...stashes).split('\n')
  const stored = new Set(objects.map((line) => line.slice(0, 40)))
  return { files, index, stored, head: folder.git('rev-parse', 'HEAD').trim() }
}

function compare(
  folder: TestFolder,
  before: State,
  after: State,
  moved: State | undefined,
  isAbout: (path: string) => boolean,
): string[] {
  const idIn = (entry: string) => entry.slice(-40)
  const states = moved ? [after, moved] : [after]
  const present = new Set(
    states.flatMap(({ files, index, stored }) => [
      ...[...files.values(), ...index.values()].map(idIn),
      ...stored,
    ]),
  )
  present.add(EMPTY)
  const faults: string[] = []
  for (const [path, entry] of before.files)
    if (!present.has(idIn(entry))) faults.push(`The text of ${path} is gone.`)
  for (const [path, entry] of before.index)
    if (!present.has(idIn(entry)) && !isAbout(path)) faults.push(`What was staged of ${path} is gone.`)
  for (const id of before.stored) if (!after.stored.has(id)) faults.push(`The committed ${id} is gone.`)

  // Open conflicts change files in the folder, so the comparison below would fail.
  if (attempt(folder, 'ls-files', '--unmerged') !== '') return faults
  const moves = folder.git('diff', '--name-only', '--no-renames', '-z', before.head, after.head)
  const paths = new Set(moves.split('\0'))
  // Whether the file may have changed because the request has checked out another commit: the file itself
  // differs there, or one of its parent folders is a file there.
  const isBrought = (path: string): boolean =>
    paths.has(path) || (path.includes('/') && isBrought(dirname(path)))
  const tellChanges = (what: string, from: Files, to: Files) => {
    for (const path of new Set([...from.keys(), ...to.keys()])) {
      // Skip `.env` files. If a commit of a rebase contains one, Git replaces the user's ignored file with
      // it. The user's text is then in a safety copy.
      if (path.endsWith('.env') || isBrought(path) || isAbout(path)) continue
      if (from.get(path) === to.get(path)) continue
      faults.push(`${what} ${path} was ${from.get(path) ?? 'not there'}, and is ${to.get(path) ?? 'gone'}.`)
    }
  }
  tellChanges('The file', before.files, after.files)
  tellChanges('In the index,', before.index, after.index)
  return faults
}
