import { leavePage } from '../../frame/controls/leavePage.ts'
import { recordFeatureSignal } from '../../frame/telemetry/useFeatureUsageStore.ts'
import { type Message, t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { dismissAll } from '../overlays/dismissAll.ts'
import { arePanesCovered } from '../overlays/useOverlayStack.ts'
import { evaluateWhenClause, type WhenValues } from './whenClause.ts'

export type CommandRegistryEntry = {
  /** Key bindings name commands by it. */
  id: string
  title: Message | string
  subtitle?: Message | string | undefined
  group: Message | string
  keywords?: readonly string[]
  when?: string
  showInPalette?: boolean
  showInShortcuts?: boolean
  /** Chords that the shortcuts page shows while the command has no binding. */
  keys?: readonly string[]
  /** It changes what the panes or the panels beside them show: whatever covers them goes first. */
  inPanes?: boolean
  run: (args: unknown, context: CommandContext) => unknown
}

/** `target` had the focus before the palette took it. */
export type CommandContext = { target?: Element | null }

export function isCommandEnabled(command: CommandRegistryEntry, context: WhenValues): boolean {
  return evaluateWhenClause(command.when, context)
}

/** Nobody waits for a command, so its failure is shown here. It starts within the key press, as pickers need. */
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

/** The agent gets it as soon as it is chosen. */
export const isSlashCommand = ({ id }: Pick<CommandRegistryEntry, 'id'>): boolean =>
  id.startsWith('chat.command.')

export const isScriptActionCommand = ({ id }: Pick<CommandRegistryEntry, 'id'>): boolean =>
  id.startsWith('script.') && id.endsWith('.run')
