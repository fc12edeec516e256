import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { locationAtPath, locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { BackgroundTask, RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { TASK_OUTPUT_MAX_CHARS } from '../../renderer/contracts/wire/limits.ts'
import { taskActions } from '../agents/backgroundCommands.ts'
import { errorItem } from '../agents/updateMapper.ts'
import { isInside } from '../files/projectPath.ts'
import { deleteBranch, hasBranch } from '../git/branches.ts'
import { carryChanges } from '../git/carryChanges.ts'
import { inCheckoutQueue } from '../git/checkoutQueue.ts'
import { git } from '../git/git.ts'
import { isFolderDeleted } from '../git/isFolderDeleted.ts'
import { listChangedSubmodules } from '../git/listChangedSubmodules.ts'
import { HERE } from '../git/readChanges.ts'
import { withPullNoted } from '../git/interruptedPulls.ts'
import { ownWorktreeRoot } from '../git/ownWorktreeRoot.ts'
import { refuseToMoveChangesUnderAgents } from '../git/refuseUnderAgents.ts'
import { requireRepository } from '../git/repository.ts'
import { runProjectScript } from '../git/runProjectScript.ts'
import { addWorktree, findDeletedBranch, listWorktrees, removeWorktree } from '../git/worktrees.ts'
import { HostError } from '../http/hostError.ts'
import { trustedPlace } from '../trust/trustedPlace.ts'
import { requireThread } from './threadCommands.ts'
import type { NewPlace, PlaceTaken } from './placeOfThread.ts'
import type { ThreadParts } from './threadParts.ts'

/** The running setup script of a new worktree. The thread's agent waits for it, unless the user stops it. */
export type RunningSetUp = { taskId: string; stop(): void; output(): string }

/** If a worktree's setup script takes longer than this, it is stopped, and the agent starts anyway. */
const SETUP_LIMIT_MS = 10 * 60_000

export const hasLostWorktree = ({ worktreePath, worktreeBranch }: Thread): boolean =>
  Boolean(worktreePath && worktreeBranch && isFolderDeleted(worktreePath))

/**
 * Creates what is still missing of a thread's worktree. Can be aborted between two steps, and
 * cleans up if the thread was deleted.
 */
export async function makePlace(
  parts: Pick<ThreadParts, 'host' | 'histories' | 'feed'>,
  threadId: string,
  signal: AbortSignal,
  onSetUp: (running: RunningSetUp | undefined) => void,
  onTaken?: (taken: PlaceTaken) => void,
): Promise<void> {
  const { host, histories, feed } = parts
  const { catalog, store, events, signals } = host
  const { states } = histories
  const place = () => states.read(threadId).newPlace
  const note = (change: Partial<NewPlace>) => {
    const known = place()
    if (known) states.write(threadId, { newPlace: { ...known, ...change } })
  }
  const thread = requireThread(host, threadId)
  const project = catalog.project(thread.projectId)
  const branch = thread.worktreeBranch
  if (!place() || !project || !branch) return
  const folder = locationHostPath(project.location)

  const taken: PlaceTaken = {}
  const path = await inCheckoutQueue(folder, bindWorktree)
  onTaken?.(taken)
  if (path === undefined || signal.aborted) return
  const script = project.scripts?.setupScript?.trim()
  if (script) await setUp(script, path)
  signals.filesChanged(locationAtPath(project.location, path))
  if (!signal.aborted) states.write(threadId, { newPlace: undefined })

  /**
   * Creates the worktree if it is missing. Returns its path, or undefined if the thread was deleted in the
   * meantime.
   */
  async function bindWorktree(): Promise<string | undefined> {
    const { worktreePath } = requireThread(host, threadId)
    const wanted = place()
    const isThere = worktreePath !== undefined && existsSync(worktreePath) && !wanted?.isBegun
    if (isThere || !wanted) return worktreePath
    const isLost = worktreePath !== undefined && !wanted.isBegun
    const worktreeBranch = (isLost && (await findDeletedBranch(folder, worktreePath))) || branch!
    if (isLost) await requireFreeBranch(folder, worktreeBranch)
    const { createBranch, transferUncommitted } = wanted
    if (transferUncommitted) await refuseToMoveChangesUnderAgents(host, folder, threadId)
    const made = wanted.path ?? (await addOwnWorktree(worktreeBranch, wanted))
    const remove = () => removeWorktree(folder, { path: made, force: true, deleteBranch: createBranch })
    if (!catalog.thread(threadId)) {
      await remove()
      return undefined
    }
    if (transferUncommitted) {
      const { root, prefix } = await requireRepository(folder)
      const isMoved = await bringChanges(root, made, prefix)
      // If the thread was deleted, move the uncommitted changes back. Otherwise, their only copy would be in
      // a worktree that no thread uses.
      if (!catalog.thread(threadId)) {
        if (!isMoved || (await carryChanges(made, root, { keepInSource: false }))) await remove()
        return undefined
      }
      note({ transferUncommitted: false })
      const warn = (message: string) =>
        feed.record(threadId, errorItem(threadId, { message, severity: 'warning' }))
      taken.changesTransferred = isMoved
      if (!isMoved) {
        warn(
          "Your uncommitted changes couldn't be moved into the worktree. They are still in the project folder.",
        )
      }
      const submodules = await listChangedSubmodules(folder)
      if (isMoved && submodules.length > 0) {
        taken.submodulesLeft = submodules
        warn(`Changes in submodules stayed in the project folder: ${submodules.join(', ')}`)
      }
      signals.filesChanged(project!.location)
    }
    const moved = { ...requireThread(host, threadId), worktreePath: made, worktreeBranch }
    catalog.saveThread(moved)
    // Send the thread's new row with the event. A client that had to load the list first could learn of the
    // agent's start before it knows the worktree, and look for the agent in the project's folder.
    events.publish({ type: 'remote-threads-changed', rows: [moved] })
    return made
  }

  async function addOwnWorktree(name: string, wanted: NewPlace): Promise<string> {
    const { createBranch, startPoint, isBegun } = wanted
    if (isBegun) await clearAttempt(name, createBranch)
    const isFree = !createBranch || !(await hasBranch(folder, name))
    if (isFree && !(await worktreeOn(folder, name))) note({ isBegun: true })
    try {
      const { path: made } = await addWorktree(folder, {
        branch: name,
        createBranch,
        startPoint,
        // Use the thread's earlier path, if it had one, because agents find their sessions by folder.
        place: requireThread(host, threadId).worktreePath,
        copyIgnoredPatterns: project!.scripts?.worktreeCopyPatterns,
        ...ownWorktreeRoot(host, project!.location),
      })
      note({ path: made })
      return made
    } finally {
      note({ isBegun: undefined })
    }
  }

  async function clearAttempt(name: string, isNewBranch: boolean): Promise<void> {
    const left = await worktreeOn(folder, name)
    if (left && !(await isInUse(left.root)))
      await removeWorktree(folder, { path: left.path, force: true, deleteBranch: isNewBranch })
    else if (!left && isNewBranch && (await hasBranch(folder, name)))
      await deleteBranch(folder, { branch: name, force: true })
  }

  /**
   * Whether somebody already uses a worktree whose creation was cut off. Git may have finished it after the
   * host had ended, and the user may have begun to work there.
   */
  async function isInUse(root: string): Promise<boolean> {
    const { gitDir } = await requireRepository(root)
    // Git writes the index last, so without it the worktree is incomplete.
    if (!existsSync(join(gitDir, 'index'))) return false
    const isOthers = ({ id, worktreePath: place }: Thread) =>
      id !== threadId && place !== undefined && isInside(root, place)
    return catalog.threads().some(isOthers) || (await git(root, ['status', '--porcelain'])) !== ''
  }

  /**
   * Moves uncommitted changes into the worktree, and returns whether they are there. Moves nothing if an
   * earlier attempt has already moved a part, because the rest would no longer fit.
   */
  async function bringChanges(from: string, to: string, part: string): Promise<boolean> {
    const isClean = async (checkout: string, ...paths: string[]) =>
      (await git(checkout, ['status', '--porcelain', ...paths])) === ''
    // Changes in other parts of the repository aren't moved to the worktree, so look only in the project's
    // own folder.
    if (await isClean(folder, ...HERE)) return true
    if (!(await isClean(to))) return false
    return withPullNoted(store, from, { preserveLocalChanges: true }, () =>
      carryChanges(from, to, { keepInSource: false, part }),
    )
  }

  /**
   * Runs the setup script, and shows its output in the thread. Leaves out the script itself, because it may
   * contain keys, and read-only devices can read the thread.
   */
  async function setUp(command: string, folder: string): Promise<void> {
    const cwd = await trustedPlace(folder)
    const itemId = `setup-${randomUUID()}`
    const payload = { name: 'setup', title: 'Setup', turnIndependent: true }
    const report = (event: RuntimeEvent) => feed.record(threadId, [event])
    const skipping = new AbortController()
    let output = ''
    report({
      type: 'item.started',
      threadId,
      itemId,
      itemType: 'command_execution',
      payload: { ...payload, status: 'running' },
    })
    const task: BackgroundTask = {
      taskId: itemId,
      kind: 'command',
      category: 'command',
      description: 'Setup',
      progress: 'The agent is waiting for this.',
      startedAt: Date.now(),
      ...taskActions(itemId),
    }
    report({ type: 'background_tasks.changed', threadId, tasks: [task] })
    onSetUp({ taskId: itemId, stop: () => skipping.abort(), output: () => output })
    const isSetUp = await runProjectScript(command, {
      cwd,
      limitMs: SETUP_LIMIT_MS,
      windowsShellPath: host.settings.read().windowsInternalShellPath,
      signal: AbortSignal.any([signal, skipping.signal]),
      onOutput(delta) {
        output = (output + delta).slice(-TASK_OUTPUT_MAX_CHARS)
        report({ type: 'content.delta', threadId, itemId, stream: 'command_output', delta })
      },
    })
    onSetUp(undefined)
    report({ type: 'background_tasks.changed', threadId, tasks: [] })
    const outcome = {
      status: isSetUp ? 'success' : 'error',
      ...(skipping.signal.aborted && { wasCancelled: true }),
    }
    report({ type: 'item.completed', threadId, itemId, payload: { ...payload, ...outcome } })
  }
}

async function requireFreeBranch(folder: string, branch: string): Promise<void> {
  const holder = await worktreeOn(folder, branch)
  if (!holder && (await hasBranch(folder, branch))) return
  const sentence = holder
    ? `This thread's worktree was deleted, and its branch "${branch}" is now checked out in ${holder.path}. Fork the thread to continue in the project's folder.`
    : `This thread's worktree and its branch "${branch}" were deleted. Fork the thread to continue in the project's folder.`
  throw new HostError(409, 'worktree_lost', sentence)
}

async function worktreeOn(folder: string, branch: string) {
  return (await listWorktrees(folder)).find((worktree) => worktree.branch === branch)
}
