/*
 * Turns the options for a new thread into a thread record, then into the part of the app state
 * that changes when the thread is added. buildThread makes the record from the options and from an
 * id and a time that its caller supplies. insertNewThread takes that record with the same options
 * and returns a partial state for its caller to apply. Unless the options forbid it, that state
 * also shows the thread, in place of a pane or alone.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { PresentationMode, ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import { t } from '../../frame/text/t.ts'
import { setKey } from '../app/recordKeys.ts'
import type { AppState } from '../app/types.ts'
import { saveActiveGroupLayout } from '../view/groupView.ts'
import { keepShownPanesAlive } from '../view/shownThreads.ts'
import { replaceViewPane } from '../view/viewPanes.ts'
import type { WorkspaceView } from '../view/workspaceView.ts'
import { makeThreadTitle } from '../../contracts/helpers/makeThreadTitle.ts'
import { starting } from './threadStatus.ts'

export type NewThread = {
  /**
   * buildThread gets the id as an argument of its own and doesn't read this one.
   */
  threadId?: string | undefined
  projectId: string
  workspaceId?: string | undefined
  remoteServerId?: string | undefined
  remoteId?: string | undefined
  agentKind: string
  agentInstanceId?: string | undefined
  config: ThreadConfig
  /** The first prompt; the title is taken from it unless one is given. */
  prompt?: string | undefined
  title?: string | undefined
  worktreePath?: string | undefined
  worktreeBranch?: string | undefined
  /**
   * Isn't stored in the record. insertNewThread notes the thread's id in
   * provisioningWorktreeThreadIds instead.
   */
  worktreeProvisioning?: boolean | undefined
  /** Set if the caller creates the thread on its host itself. */
  suppressHostCreateIntent?: boolean | undefined
  groupId?: string | undefined
  groupName?: string | undefined
  /** The pane that the thread replaces. */
  replacePaneId?: string | undefined
  presentationMode?: PresentationMode | undefined
  /** False creates the thread without showing it. */
  focus?: boolean | undefined
  parentThreadId?: string | undefined
  prNumber?: number | undefined
}

export function buildThread(options: NewThread, id: string, now: string): Thread {
  const { presentationMode = 'terminal' } = options
  // Falsy values are filtered out before the rest is spread into the record, so an empty groupId
  // or a prNumber of 0 leaves no key at all.
  const optional = {
    workspaceId: options.workspaceId,
    remoteServerId: options.remoteServerId,
    remoteId: options.remoteId,
    agentInstanceId: options.agentInstanceId,
    worktreePath: options.worktreePath,
    worktreeBranch: options.worktreeBranch,
    groupId: options.groupId,
    groupName: options.groupName,
    parentThreadId: options.parentThreadId,
    prNumber: options.prNumber,
    threadStatusSource: presentationMode === 'terminal' ? undefined : 'server',
  }
  // A title of spaces trims to an empty string, so it falls through to the prompt's title, and
  // then to the translated default.
  return {
    id,
    projectId: options.projectId,
    title: options.title?.trim() || makeThreadTitle(options.prompt ?? '') || t('New thread'),
    agentKind: options.agentKind,
    config: options.config,
    ...starting,
    canResumeWithConfig: false,
    archived: false,
    done: false,
    starred: false,
    presentationMode,
    createdAt: now,
    updatedAt: now,
    activeTurnStartedAt: now,
    ...Object.fromEntries(Object.entries(optional).filter(([, value]) => value)),
  }
}

export function insertNewThread(state: AppState, thread: Thread, options: NewThread): Partial<AppState> {
  const threads = [thread, ...state.threads]
  const stored: Partial<AppState> = {
    threads,
    lastRuntimeConfigByThreadId: setKey(state.lastRuntimeConfigByThreadId, thread.id, thread.config),
    ...(options.worktreeProvisioning && {
      provisioningWorktreeThreadIds: setKey(state.provisioningWorktreeThreadIds, thread.id, true),
    }),
  }
  // Only an explicit false stops here; undefined shows the thread.
  if (options.focus === false) return stored
  const view = viewWithNewThread(state.view, thread.id, options.replacePaneId)
  // The single-pane view has no activeGroupId, so switching to it leaves an open group. That
  // group's layout is saved from the old state, which still holds the old view.
  const leavesGroup = view.kind !== 'thread' || !view.activeGroupId
  return {
    ...stored,
    view,
    // If the new thread replaces the focused pane, focus it, because a narrow window shows only the focused
    // pane.
    ...(options.replacePaneId === state.focusedPaneId && { focusedPaneId: thread.id }),
    ...(leavesGroup && { groupLayouts: saveActiveGroupLayout(state) }),
    lastDraftProjectId: state.lastDraftProjectId === thread.projectId ? null : state.lastDraftProjectId,
    ...keepShownPanesAlive({ threads, keepAlivePaneIds: state.keepAlivePaneIds }, [thread.id]),
  }
}

/**
 * Replaces a pane only if a thread view is open and contains it. If the panes are a and b,
 * replacing c gives a view with the new thread alone.
 */
function viewWithNewThread(view: WorkspaceView, threadId: string, replacePaneId?: string): WorkspaceView {
  return view.kind === 'thread' && replacePaneId && view.panes.includes(replacePaneId)
    ? replaceViewPane(view, replacePaneId, threadId)
    : { kind: 'thread', panes: [threadId] }
}
