import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { forEachLimited } from '../../renderer/contracts/helpers/forEachLimited.ts'
import { git, LITERAL, runGit } from './git.ts'
import { changesBetween } from './restoreFiles.ts'
import { withPrivateIndex, type Snapshot } from './snapshotFolder.ts'

const FILES_AT_ONCE = 8

/** What one turn did from one tree to another: the files that its agent changed, and those that others did. */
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
 * The state to which these files go back: that of the snapshot, with what others have done to them since. Where their lines
 * touch the agent's, git can't tell them apart, and the file is again what the agent has found, `withOthersWork` gone.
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
  // Turns that have changed nothing are not among them, so others may have been at work before the first one, too.
  const ends = [wantedTree, ...turns.map(({ end }) => end)]
  for (const [index, end] of ends.entries()) {
    const next = turns[index]?.before ?? presentTree
    for (const { path } of await changesBetween(folder, end, next)) others.add(path)
  }
  return others
}

/** Nothing when the agent's lines can't be taken out. */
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

/** Whether anybody else has written into a file since the agent did. Whoever has deleted it has nothing there to lose. */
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

async function readFileOf(folder: string, tree: string, path: string): Promise<Buffer | undefined> {
  const { exitCode, output } = await runGit(folder, ['cat-file', 'blob', `${tree}:./${path}`])
  return exitCode === 0 ? output : undefined
}

async function mergeTexts(
  folder: string,
  ours: Buffer,
  base: Buffer,
  theirs: Buffer,
): Promise<Buffer | undefined> {
  const place = await mkdtemp(join(tmpdir(), 'quorvane-merge-'))
  try {
    const files = ['ours', 'base', 'theirs'].map((name) => join(place, name))
    await Promise.all([ours, base, theirs].map((text, index) => writeFile(files[index]!, text)))
    // It ends with the number of conflicts, or refuses what is no text.
    const { exitCode, output } = await runGit(folder, ['merge-file', '--stdout', '--quiet', ...files])
    return exitCode === 0 ? output : undefined
  } finally {
    await rm(place, { recursive: true, force: true })
  }
}
