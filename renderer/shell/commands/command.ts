import { leavePage } from '../../frame/controls/leavePage.ts'
import { recordFeatureSignal } from '../../frame/telemetry/useFeatureUsageStore.ts'
import { type Message, t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { dismissAll } from '../overlays/dismissAll.ts'
import { arePanesCovered } from '../overlays/useOverlayStack.ts'
import { evaluateWhenClause, type WhenValues } from './whenClause.ts'

export type CommandRegistryEntry = {
  /** Used by key bindings to refer to the command. */
  id: string
  title: Message | string
  subtitle?: Message | string | undefined
  group: Message | string
  keywords?: readonly string[]
  when?: string
  showInPalette?: boolean
  showInShortcuts?: boolean
  /** The key combinations that the shortcuts page shows if the command has no binding. */
  keys?: readonly string[]
  /**
   * Whether the command changes what the panes, or the panels beside them, show. If so, overlays that cover
   * them are closed first.
   */
  inPanes?: boolean
  run: (args: unknown, context: CommandContext) => unknown
}

/** `target` is the element that had the focus before the palette opened. */
export type CommandContext = { target?: Element | null }

export function isCommandEnabled(command: CommandRegistryEntry, context: WhenValues): boolean {
  return evaluateWhenClause(command.when, context)
}

/** Runs a command and shows its failure, because no caller waits for it. */
export function runCommand(
  command: CommandRegistryEntry,
  args?: unknown,
  context: CommandContext = {},
): void {
  recordFeatureSignal(`command:${command.id}`)
  const run = () => void new Promise((resolve) => resolve(command.run(args, context))).catch(showFailure)
  if (!command.inPanes || !arePanesCovered()) return run()
  leavePage(() => {
    dismissAll()
    run()
  })
}

export const commandText = (text: Message | string): string => (typeof text === 'string' ? text : t(text))

/** Whether the command is a slash command, which is sent to the agent as soon as the user chooses it. */
export const isSlashCommand = ({ id }: Pick<CommandRegistryEntry, 'id'>): boolean =>
  id.startsWith('chat.command.')

export const isScriptActionCommand = ({ id }: Pick<CommandRegistryEntry, 'id'>): boolean =>
  id.startsWith('script.') && id.endsWith('.run')
