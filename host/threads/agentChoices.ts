import {
  locationAtPath,
  locationHostPath,
  type ProjectLocation,
} from '../../renderer/contracts/records/projects/location.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { SessionMove } from '../agents/claudeMoves.ts'
import { isCandidate } from '../experiments/experimentStore.ts'
import { isSameFolder } from '../files/hostPath.ts'
import type { HostContext } from '../hostContext.ts'
import { projectPartOf } from './moveToProjectPart.ts'
import type { ThreadParts } from './threadParts.ts'
import { isNamedAfter } from './titleOfAgent.ts'

/** Applies the agent's title, unless the user or a client has chosen one. */
export function adoptTitle(
  { host, histories }: Pick<ThreadParts, 'host' | 'histories'>,
  threadId: string,
  title: string,
): void {
  const { catalog, store } = host
  const thread = catalog.thread(threadId)
  if (!thread || thread.isTitleChosen || thread.title === title) return
  // The candidates of an experiment would all choose the same title, so they keep the titles that they have.
  if (isCandidate(store, thread)) return
  const messages = histories.items.allOf(threadId, 'user_message')
  if (messages.some(({ item }) => isNamedAfter(item, title))) return
  const named = { ...thread, title }
  catalog.saveThread(named)
  host.events.publish({ type: 'remote-threads-changed', rows: [named] })
}

/**
 * Moves the thread to the folder that its agent has switched to. The changes are there, and the session can
 * only be resumed from there. Returns the thread's new location.
 */
export function followAgent(
  host: HostContext,
  started: Thread,
  { folder, branch }: SessionMove,
): ProjectLocation | undefined {
  const { catalog, store } = host
  const thread = catalog.thread(started.id) ?? started
  const project = catalog.project(thread.projectId)
  // The worktrees of an experiment's candidates are compared, so these threads must stay in them.
  if (!project || isCandidate(store, thread)) return undefined
  const { worktreePath: _path, worktreeBranch: _branch, ...row } = thread
  const isBack = started.worktreePath !== undefined && isSameFolder(folder, started.worktreePath)
  const worktreeBranch = branch ?? (isBack ? started.worktreeBranch : undefined)
  const isWorktree = !isSameFolder(folder, locationHostPath(project.location))
  const moved = {
    ...row,
    ...(isWorktree && {
      worktreePath: isBack ? started.worktreePath : projectPartOf(folder, project),
      ...(worktreeBranch && { worktreeBranch }),
    }),
  }
  catalog.saveThread(moved)
  host.events.publish({ type: 'remote-threads-changed', rows: [moved] })
  return placeIn(project, moved)
}

export const placeIn = ({ location }: Project, { worktreePath }: Thread): ProjectLocation =>
  worktreePath ? locationAtPath(location, worktreePath) : location
