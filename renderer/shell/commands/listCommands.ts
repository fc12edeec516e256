/*
 * Combines the built-in commands with those that depend on the current target, then removes the
 * ones that may not run now. `listAllCommands` gives the full list, and `listCommands` filters it
 * by id, for read-only hosts and for covered panes. Slash commands are sent to the host as thread
 * input, and their failures either go to the caller or, if the outcome is unknown, are reconciled
 * here.
 */
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { msg } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isReadOnlyHost } from '../../projects/machines/useHostRight.ts'
import { definedOnly } from '../../runtime/client/apiPath.ts'
import { boundServerChoice } from '../../remote/browserClient/boundServerChoice.ts'
import { useAppStore } from '../../state/app/store.ts'
import { trackThreadInputSubmitted } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { canResumeAgent } from '../../threads/actions/input/canResumeAgent.ts'
import { keepsPermissions } from '../../threads/actions/input/keepsPermissions.ts'
import { withThreadConfigSubmission } from '../../threads/actions/input/withThreadConfigSubmission.ts'
import { newUserMessageId } from '../../threads/actions/messages/insertUserMessage.ts'
import { isOutcomeUncertainError } from '../../threads/actions/outcomes/isOutcomeUncertainError.ts'
import { reconcileUncertainThreadCommand } from '../../threads/actions/outcomes/reconcileUncertainThreadCommand.ts'
import { warnUncertainThreadCommand } from '../../threads/actions/outcomes/warnUncertainThreadCommand.ts'
import { runProjectAction } from '../../threads/actions/terminals/projectActions.ts'
import { arePanesCovered } from '../overlays/useOverlayStack.ts'
import type { CommandRegistryEntry } from './command.ts'
import { listBuiltinCommands } from './listBuiltinCommands.ts'
import { resolveCommandTarget } from './resolveCommandTarget.ts'

/**
 * Matches by prefix, and the word boundary ends the last word: `thread.new` also covers
 * `thread.new.panel`, but not `thread.next`. A command that changes the host but isn't matched
 * here stays available on read-only hosts.
 */
const CHANGES_HOST =
  /^(project\.(add|settings)|thread\.(new|archive|star|rename)|terminal\.command|editor\.save|script|chat\.command)\b/

/** Commands whose effect on a thread the user must see. They aren't offered while the panes are covered. */
const CHANGES_THREAD = /^(thread\.(archive|star|rename)|chat\.command)\b/

/** The commands of `listAllCommands` that may run now. */
export function listCommands(): CommandRegistryEntry[] {
  const { project, thread } = resolveCommandTarget()
  // The thread's server takes precedence over the project's. If neither names one, the server that
  // this window is bound to decides.
  const hostKey = (thread ?? project)?.remoteServerId ?? boundServerChoice.connectionKey
  const isReadOnly = isReadOnlyHost(hostKey)
  const isCovered = arePanesCovered()
  return listAllCommands().filter(
    ({ id }) => !(isReadOnly && CHANGES_HOST.test(id)) && !(isCovered && CHANGES_THREAD.test(id)),
  )
}

/** The built-in commands, the actions of the open project, and the slash commands of the focused thread. */
export function listAllCommands(): CommandRegistryEntry[] {
  const { project, thread, worktreePath } = resolveCommandTarget()
  return [
    ...listBuiltinCommands(),
    ...(project ? buildProjectActionEntries(project, worktreePath) : []),
    ...(thread?.slashCommands?.map((command) => buildSlashCommandEntry(thread, command)) ?? []),
  ]
}

function buildProjectActionEntries(
  project: Project,
  worktreePath: string | undefined,
): CommandRegistryEntry[] {
  // A project without scripts gives no entries. An action with an empty name is shown by its id.
  return (project.scripts?.actions ?? []).map(({ id, name, command }) => ({
    id: `script.${id}.run`,
    title: name || id,
    subtitle: project.name || undefined,
    group: msg('Project actions'),
    keywords: [command ?? '', 'project action', 'script'],
    when: 'hasProject',
    inPanes: true,
    run: () => runProjectAction(project.id, id, worktreePath),
  }))
}

function buildSlashCommandEntry(
  thread: Thread,
  { id, label, description, section, skillName }: NonNullable<Thread['slashCommands']>[number],
): CommandRegistryEntry {
  // Skills are shown by their own name, but the prompt uses the id: a skill with the id 'a' and
  // the name 'b' is listed as '/b' and sends '/a'. Both are keywords, so either one finds it.
  const name = (section === 'skills' && skillName) || id
  return {
    id: `chat.command.${id}`,
    title: `/${name}`,
    subtitle: description || label,
    group: msg('Slash commands'),
    keywords: [name, id, label, description ?? ''],
    when: 'hasThread',
    showInShortcuts: false,
    // Keeps the thread from the time of listing, unlike the built-in commands, so the prompt goes
    // to that thread even if the target has changed since.
    run: () => sendSlashCommand(thread, `/${id}`),
  }
}

async function sendSlashCommand(thread: Thread, prompt: string): Promise<void> {
  const { id: threadId, config } = thread
  const input = {
    threadId,
    prompt,
    config,
    keepsPermissions: keepsPermissions(thread),
    // The host stores the files' state under this id, so that the command's changes can be reverted.
    userMessageItemId: newUserMessageId(),
    // The host ends idle agents, but their thread still offers their commands. So start the agent again.
    startsAgent: canResumeAgent(thread) || undefined,
  }
  try {
    await withThreadConfigSubmission(threadId, config, () => callHost('sendThreadInput', definedOnly(input)))
  } catch (error) {
    // Definite failures are thrown on to whoever runs the command. If the host may have received
    // the input, the user is warned and the thread is reconciled instead. The early return keeps
    // such a command from being tracked as submitted.
    if (!isOutcomeUncertainError(error)) throw error
    warnUncertainThreadCommand(error)
    await reconcileUncertainThreadCommand(thread)
    return
  }
  trackThreadInputSubmitted(thread, prompt, undefined, 'command_palette')
  useAppStore.getState().touchThread(threadId)
}
