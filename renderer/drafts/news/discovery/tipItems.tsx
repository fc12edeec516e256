import { Lightbulb } from 'lucide-react'
import { KeyHint } from '../../../frame/controls/KeyHint.tsx'
import { type Message, msg, t } from '../../../frame/text/t.ts'
import type { KeybindingEntry } from '../../../contracts/settings/keybindings.ts'
import { evaluateWhenClause } from '../../../shell/commands/whenClause.ts'
import { keybindingLabelForCommand } from '../../../shell/keys/keyChords.ts'
import type { NewsItem } from '../newsItem.ts'
import { createRandom, shuffled } from '../planner/random.ts'
import { runRegisteredCommand } from '../runRegisteredCommand.ts'
import { useNewsLineStore } from '../useNewsLineStore.ts'

const SEED = 0x85ebca6b

/** `isForPanes` marks commands that do nothing while a new thread fills the window. */
const NEWS_TIPS: readonly { command: string; text: Message; isForPanes?: boolean }[] = [
  { command: 'palette.open', text: msg('Find any thread, file or command') },
  { command: 'files.open', text: msg("Show the project's files") },
  { command: 'thread.new.panel', text: msg('Start a thread beside this one'), isForPanes: true },
  { command: 'terminal.toggle', text: msg('Open a terminal in the project') },
  { command: 'git.open', text: msg('Review what was changed') },
  { command: 'browser.toggle', text: msg('Open the browser') },
]

/** The context in which the user reads a tip: above a new thread's composer. Some shortcuts don't work there. */
const WHILE_WRITING = { hasProject: true, draftView: true, composerFocus: true, inputFocus: true }

/**
 * Returns tips for commands that have a keyboard shortcut. A tip leaves out the shortcut if it doesn't work
 * while the user writes a new thread.
 */
export function buildTipItems(
  seed: number,
  hidden: ReadonlySet<string>,
  bindings: readonly KeybindingEntry[],
  platform: string,
  hasPanes: boolean,
): NewsItem[] {
  const { hideItem } = useNewsLineStore.getState()
  const working = bindings.filter(({ when }) => evaluateWhenClause(when, WHILE_WRITING))
  return shuffled(NEWS_TIPS, createRandom(seed ^ SEED)).flatMap(
    ({ command, text, isForPanes }): NewsItem[] => {
      const id = `tip:${command}`
      const chord = keybindingLabelForCommand(command, working, platform)
      const isBound = keybindingLabelForCommand(command, bindings, platform) !== ''
      if (!isBound || hidden.has(id) || (isForPanes && !hasPanes)) return []
      return [
        {
          id,
          kind: 'tip',
          category: 'tip',
          subject: command,
          icon: <Lightbulb className="text-success" />,
          content: (
            <>
              {t(text)} {chord && <KeyHint className="pointer-coarse:hidden">{chord}</KeyHint>}
            </>
          ),
          action: { label: t('Try it'), onPress: () => runRegisteredCommand(command) },
          onDismiss: () => hideItem(id),
        },
      ]
    },
  )
}
