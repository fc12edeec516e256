import * as z from 'zod'
import { flag, lazy, nonEmpty, text } from '../../kit.ts'
import { TerminalSizeSchema } from '../../wire/terminalWatch.ts'
import { AsSeenSchema } from '../asSeen.ts'
import { PromptSegmentSchema } from './promptSegment.ts'
import { PresentationModeSchema, ThreadConfigSchema, ThreadPermissionsSchema } from './threadConfig.ts'
import { ClientContextSchema, ProviderSwitchSchema } from './threadInput.ts'

/**
 * The first message of a new thread. The host stores it with the thread, and starts the agent once the
 * thread's folder is ready.
 */
export const FirstMessageSchema = lazy(() =>
  z.object({
    prompt: text,
    segments: z.array(PromptSegmentSchema).optional(),
    userMessageItemId: nonEmpty.optional(),
    clientContext: ClientContextSchema.optional(),
    /** The worktree to create, on the thread's `worktreeBranch`. */
    newWorktree: z
      .object({ createBranch: flag, startPoint: nonEmpty.optional(), transferUncommitted: flag })
      .optional(),
  }),
)
export type FirstMessage = z.infer<typeof FirstMessageSchema>

/**
 * A change to a thread. Its ids are those of the host that executes the command, not those of this client.
 */
export const ThreadCommandSchema = lazy(() => {
  const thread = { threadId: nonEmpty }
  const putAway = {
    ...thread,
    /**
     * Makes the host refuse the command if an agent is working. Sent if the client knew of no working agent,
     * and therefore didn't ask the user whether to stop one.
     */
    unlessAtWork: z.literal(true).optional(),
    /**
     * Sent instead of `unlessAtWork` if some agents are working and the user knows it. Lists the threads of
     * these agents. The host refuses the command if any other agent is working.
     */
    unlessOthersWork: z.array(nonEmpty).optional(),
    asSeen: AsSeenSchema.optional(),
  }
  const placed = {
    ...thread,
    projectId: nonEmpty,
    targetThreadId: nonEmpty,
    placement: z.enum(['before', 'after']),
  }
  const newThread = {
    ...thread,
    projectId: nonEmpty,
    agentKind: nonEmpty,
    agentInstanceId: nonEmpty.optional(),
    config: ThreadConfigSchema,
    presentationMode: PresentationModeSchema.optional(),
    workspaceId: nonEmpty.optional(),
    worktreePath: nonEmpty.optional(),
    worktreeBranch: nonEmpty.optional(),
    groupId: nonEmpty.optional(),
    groupName: text.optional(),
    parentThreadId: nonEmpty.optional(),
    prNumber: z.number().optional(),
  }
  return z.discriminatedUnion('kind', [
    z.object({
      kind: z.literal('create'),
      ...newThread,
      title: text,
      /** Ignored by hosts that don't declare the capability `firstMessages`. */
      firstMessage: FirstMessageSchema.optional(),
    }),
    z.object({
      kind: z.literal('start'),
      ...newThread,
      title: text.optional(),
      prompt: text,
      segments: z.array(PromptSegmentSchema).optional(),
      userMessageItemId: nonEmpty.optional(),
      isNewWorktree: z.literal(true).optional(),
      initialSize: TerminalSizeSchema.optional(),
      clientContext: ClientContextSchema.optional(),
      providerSwitch: ProviderSwitchSchema.optional(),
      /* `focus` and `launchRuntime` are only set in commands that a host forwards to its own window. */
      focus: flag.optional(),
      launchRuntime: flag.optional(),
    }),
    z.object({
      kind: z.literal('fork'),
      ...thread,
      sourceThreadId: nonEmpty,
      throughItemId: nonEmpty.optional(),
      title: text,
    }),
    z.object({
      kind: z.literal('import-session'),
      ...thread,
      projectId: nonEmpty,
      agentKind: nonEmpty,
      model: text.optional(),
      title: text,
      path: nonEmpty,
      providerSessionId: nonEmpty,
    }),
    z.object({ kind: z.literal('rename'), ...thread, title: text }),
    /**
     * Changes what the thread's agent may do without asking. Only for hosts that declare `threadPermissions`.
     */
    z.object({
      kind: z.literal('set-permissions'),
      ...thread,
      permissions: ThreadPermissionsSchema,
      /**
       * Set if the user's choice of permissions was sent with a delay. Lists the permissions that this window
       * expects the thread to have. If the thread has others, they were chosen later on another device, so
       * the host refuses this older choice.
       */
      unlessOtherThan: z.array(ThreadPermissionsSchema).optional(),
    }),
    z.object({ kind: z.literal('set-starred'), ...thread, starred: flag }),
    z.object({ kind: z.literal('set-done'), ...putAway, done: flag }),
    z.object({ kind: z.literal('archive'), ...putAway }),
    z.object({ kind: z.literal('unarchive'), ...thread }),
    z.object({ kind: z.literal('acknowledge'), ...thread }),
    z.object({ kind: z.literal('delete'), ...putAway }),
    z.object({
      kind: z.literal('remove-threads'),
      ...putAway,
      /** All threads to remove. The first one is also the command's `threadId`. */
      threadIds: z.array(nonEmpty).min(1),
      action: z.enum(['archive', 'delete']),
      removeOwnedWorktrees: z.literal(true).optional(),
    }),
    z.object({
      kind: z.literal('delete-worktree-group'),
      ...putAway,
      projectId: nonEmpty,
      worktreePath: nonEmpty,
      threadIds: z.array(nonEmpty).min(1),
      /**
       * Set if the user has only asked to delete the threads. The host then refuses to delete a worktree that
       * the user has created.
       */
      unlessOfUser: z.literal(true).optional(),
    }),
    z.object({
      kind: z.literal('set-worktree'),
      ...thread,
      worktreePath: nonEmpty,
      worktreeBranch: nonEmpty.optional(),
      isNewWorktree: z.literal(true).optional(),
    }),
    z.object({ kind: z.literal('prepare-worktree'), ...thread, projectId: nonEmpty, worktreePath: nonEmpty }),
    z.object({ kind: z.literal('set-group'), ...thread, groupId: nonEmpty, groupName: text }),
    z.object({ kind: z.literal('clear-group'), ...thread }),
    z.object({ kind: z.literal('set-workspace'), ...thread, workspaceId: nonEmpty.nullable() }),
    z.object({ kind: z.literal('reorder'), ...placed, threadIds: z.array(nonEmpty).min(1) }),
    z.object({ kind: z.literal('reorder-flat'), ...placed }),
  ])
})
export type ThreadCommand = z.infer<typeof ThreadCommandSchema>
/** The conditions under which the host carries out a command that finishes, archives or deletes threads. */
export type PutAwayTerms = Pick<ThreadCommandOf<'archive'>, 'unlessAtWork' | 'unlessOthersWork' | 'asSeen'>
export type ThreadCommandOf<Kind extends ThreadCommand['kind']> = Extract<ThreadCommand, { kind: Kind }>

/**
 * Whether the client must send an id with this command. By that id, the host recognizes a retry, and returns
 * its first answer instead of applying the command twice. `start` and `import-session` need none: the client
 * chooses the new thread's id, which serves the same purpose.
 */
export function isCatalogThreadCommand({ kind }: Pick<ThreadCommand, 'kind'>): boolean {
  return kind !== 'start' && kind !== 'import-session'
}
