import type { Experiment } from '../../renderer/contracts/records/automation/experiment.ts'
import type { ExperimentCommand } from '../../renderer/contracts/records/automation/experimentCommand.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { newThread } from '../threads/newThread.ts'
import { deleteThreads } from '../threads/threadCommands.ts'
import { readExperiments, writeExperiment } from './experimentStore.ts'

type CommandOf<Kind> = Extract<ExperimentCommand, { kind: Kind }>
type Row = NonNullable<CommandOf<'replace'>['rows']>[number]

/**
 * Changes an experiment and the threads of its candidates, and returns the new revision. Call this in a
 * transaction.
 */
export function applyExperimentCommand(host: HostContext, command: ExperimentCommand): number {
  const { revision, experiments } = readExperiments(host.store)
  const { experimentId } = command
  const known = Object.hasOwn(experiments, experimentId) ? experiments[experimentId] : undefined
  if (command.kind !== 'create' && command.revision !== revision)
    throw new HostError(409, 'experiment_revision_conflict', 'The experiments have changed in the meantime.')
  if (command.kind === 'remove') {
    // Removing an unknown experiment succeeds, because the command to create it may never have arrived.
    if (known) remove(host, known, command.candidateDisposition)
    return writeExperiment(host.store, experimentId, undefined)
  }
  if (command.record.id !== experimentId) refuse('The record belongs to another experiment.')
  if (command.kind === 'replace') replace(host, known ?? refuse('This experiment no longer exists.'), command)
  else if (known) refuse('This experiment has already been created.')
  else create(host, command)
  return writeExperiment(host.store, experimentId, command.record)
}

function create({ catalog }: HostContext, { record, threads }: CommandOf<'create'>): void {
  const { id: groupId, title: groupName, projectId } = record
  if (!catalog.project(projectId)) refuse('This project no longer exists.')
  if (threadIdsOf(threads) !== threadIdsOf(record.candidates)) refuse('Each candidate needs one thread.')
  // Each new thread is put first in the list, so begin with the last.
  for (const { threadId: id, presentationMode = 'gui', ...entry } of threads.toReversed()) {
    if (catalog.thread(id)) refuse('A candidate needs its own thread.')
    catalog.saveThread({
      ...newThread({ ...entry, id, projectId }, entry),
      // Opening the thread must not start an agent before there is a worktree.
      canResumeWithConfig: false,
      presentationMode,
      groupId,
      groupName,
    })
  }
}

function replace(
  { catalog }: HostContext,
  known: Experiment,
  { record, rows = [] }: CommandOf<'replace'>,
): void {
  if (
    record.projectId !== known.projectId ||
    threadIdsOf(record.candidates) !== threadIdsOf(known.candidates)
  )
    refuse("The project and the candidates of an experiment can't be changed.")
  for (const row of rows) {
    if (!known.candidates.some(({ threadId }) => threadId === row.threadId))
      refuse('This thread is not a candidate of the experiment.')
    const thread = catalog.thread(row.threadId)
    if (thread) catalog.saveThread(withRow(thread, row))
  }
}

function withRow(thread: Thread, { worktree, fail, retire, groupName }: Row): Thread {
  const now = new Date().toISOString()
  const { worktreePath: _path, worktreeBranch: _branch, ...withoutWorktree } = thread
  return {
    ...(worktree === null ? withoutWorktree : thread),
    ...(worktree && {
      worktreePath: worktree.path,
      worktreeBranch: worktree.branch,
      canResumeWithConfig: true,
    }),
    ...(fail && { status: 'error', attention: 'error', canResumeWithConfig: false }),
    ...(retire && { status: 'inactive', attention: 'none', done: true, doneAt: now }),
    ...(groupName !== undefined && { groupName }),
    updatedAt: now,
  }
}

function remove(host: HostContext, { candidates }: Experiment, disposition: 'delete' | 'release'): void {
  const threadIds = candidates.map(({ threadId }) => threadId)
  if (disposition === 'delete') return deleteThreads(host, threadIds)
  for (const thread of threadIds.flatMap((id) => host.catalog.thread(id) ?? [])) {
    const { groupId: _id, groupName: _name, ...released } = thread
    host.catalog.saveThread({ ...released, updatedAt: new Date().toISOString() })
  }
}

const threadIdsOf = (list: readonly { threadId: string }[]) => list.map(({ threadId }) => threadId).join('\0')

function refuse(message: string): never {
  throw new HostError(422, 'command_failed', message)
}
