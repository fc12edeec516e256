import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { forEachLimited } from '../../renderer/contracts/helpers/forEachLimited.ts'
import { git, LITERAL, runGit } from './git.ts'
import { changesBetween } from './restoreFiles.ts'
import { withPrivateIndex, type Snapshot } from './snapshotFolder.ts'

const FILES_AT_ONCE = 8

/**
 * The changes during one of the agent's turns, or during a part of it between the user's own edits. `before`
 * and `end` are Git trees of the folder at the start and at the end of that time, `own` are the files that
 * the agent has changed, and `byOthers` the ones that others have changed.
 */
export type TurnChanges = {
  before: string
  end: string
  own: ReadonlySet<string>
  byOthers: readonly string[]
}

type Revert = {
  present: Snapshot
  wanted: Snapshot
  files: readonly string[]
  /** Oldest first. */
  turns: readonly TurnChanges[]
}

/**
 * Returns the state to which a revert of the agent's changes sets these files: the wanted snapshot, plus the
 * changes that others have made since. If Git can't separate the two, because they affect the same lines, the
 * file is reset to its state before the agent's changes. It is then listed in `withOthersWork` if changes of
 * others are lost.
 */
export async function keepOthersLines(
  folder: string,
  { present, wanted, files, turns }: Revert,
): Promise<{ state: Snapshot; withOthersWork: string[] }> {
  const others = await changedByOthers(folder, wanted.tree, present.tree, turns)
  const entries: string[] = []
  const withOthersWork = new Set<string>()
  const changed = files.filter((path) => others.has(path))
  await forEachLimited(changed, FILES_AT_ONCE, async (path) => {
    const found = turns.find(({ own }) => own.has(path))?.before ?? wanted.tree
    const listed = await git(folder, [LITERAL, 'ls-tree', '--full-name', '-z', found, '--', path])
    const [, mode, former, name] = /^(\d+) blob (\w+)\t([^\0]+)\0$/.exec(listed) ?? []
    const input = mode?.startsWith('100') && (await takeBackTurns(folder, path, present.tree, turns))
    if (!input && (await hasOthersWork(folder, path, present.tree, turns))) withOthersWork.add(path)
    if (!mode) return
    const id = input ? (await git(folder, ['hash-object', '-w', '--stdin'], { input })).trim() : former
    entries.push(`${mode} ${id}\t${name}\0`)
  })
  const lost = changed.filter((path) => withOthersWork.has(path))
  if (entries.length === 0) return { state: wanted, withOthersWork: lost }
  return withPrivateIndex(folder, async (env) => {
    await git(folder, ['read-tree', wanted.tree], { env, isPrivate: true })
    await git(folder, ['update-index', '-z', '--index-info'], { env, input: entries.join('') })
    const tree = (await git(folder, ['write-tree'], { env })).trim()
    return { state: { ...wanted, tree }, withOthersWork: lost }
  })
}

async function changedByOthers(
  folder: string,
  wantedTree: string,
  presentTree: string,
  turns: readonly TurnChanges[],
): Promise<ReadonlySet<string>> {
  const others = new Set(turns.flatMap(({ byOthers }) => byOthers))
  // Start with the wanted snapshot. Others may have changed files between the snapshot and the first turn in
  // `turns`, because turns without changes aren't listed there.
  const ends = [wantedTree, ...turns.map(({ end }) => end)]
  for (const [index, end] of ends.entries()) {
    const next = turns[index]?.before ?? presentTree
    for (const { path } of await changesBetween(folder, end, next)) others.add(path)
  }
  return others
}

/** Returns the file without the agent's changes, or undefined if they can't be separated. */
async function takeBackTurns(
  folder: string,
  path: string,
  presentTree: string,
  turns: readonly TurnChanges[],
): Promise<Buffer | undefined> {
  let text = await readFileOf(folder, presentTree, path)
  for (const { before, end, own } of turns.toReversed()) {
    if (!own.has(path)) continue
    const [former, later] = await Promise.all([before, end].map((tree) => readFileOf(folder, tree, path)))
    if (!text || !former || !later) return undefined
    text = await mergeTexts(folder, text, later, former)
  }
  return text
}

/**
 * Whether someone else has changed a file after the agent did, so that a revert would discard their changes.
 * False if the file no longer exists.
 */
async function hasOthersWork(
  folder: string,
  path: string,
  presentTree: string,
  turns: readonly TurnChanges[],
): Promise<boolean> {
  const present = await readFileOf(folder, presentTree, path)
  if (!present) return false
  const own = turns.filter((turn) => turn.own.has(path))
  for (const [index, { end }] of own.entries()) {
    const next = own[index + 1]
    const [left, later] = await Promise.all([
      readFileOf(folder, end, path),
      next ? readFileOf(folder, next.before, path) : present,
    ])
    if (later && !left?.equals(later)) return true
  }
  return false
}

export async function readFileOf(folder: string, tree: string, path: string): Promise<Buffer | undefined> {
  const { exitCode, output } = await runGit(folder, ['cat-file', 'blob', `${tree}:./${path}`])
  return exitCode === 0 ? output : undefined
}

export async function mergeTexts(
  folder: string,
  ours: Buffer,
  base: Buffer,
  theirs: Buffer,
): Promise<Buffer | undefined> {
  const place = await mkdtemp(join(tmpdir(), 'quorvane-merge-'))
  try {
    const files = ['ours', 'base', 'theirs'].map((name) => join(place, name))
    await Promise.all([ours, base, theirs].map((text, index) => writeFile(files[index]!, text)))
    // The exit code is the number of conflicts, or an error for binary files.
    const { exitCode, output } = await runGit(folder, ['merge-file', '--stdout', '--quiet', ...files])
    return exitCode === 0 ? output : undefined
  } finally {
    await rm(place, { recursive: true, force: true })
  }
}
