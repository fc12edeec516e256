/*
 * Decides which keys the open command list takes from the editor. A key that chooses a command
 * inserts it through the editor's handle and clears the query, Escape only clears the query, and
 * the arrows move the active row. Any other key is reported as unused and is left untouched for
 * the caller.
 */
import type { KeyboardEvent, RefObject } from 'react'
import type { SlashCommandEntry } from '../../../contracts/records/agents/capabilities.ts'
import type { ComposerInputHandle } from '../../types.ts'
import { commandLabel } from './matchSlashCommand.ts'

export type SlashListState = {
  filteredCommands: readonly SlashCommandEntry[]
  slashActiveIndex: number
  setSlashActiveIndex: (index: number) => void
  slashQuery: string | undefined
  setSlashQuery: (query: string | undefined) => void
  mentionRef: RefObject<ComposerInputHandle | null>
}

/** Handles a key while the command list is visible. Returns whether the key was used. */
export function handleSlashListKey(event: KeyboardEvent, state: SlashListState): boolean {
  const { filteredCommands: commands, slashActiveIndex: index } = state
  const chosen = commandChosenBy(event, state)
  if (chosen) state.mentionRef.current?.insertSlashCommand(chosen)
  // The arrows wrap around: with 3 commands, up from row 0 gives (0 - 1 + 3) % 3 = 2. The list
  // must not be empty, because the remainder by 0 is NaN.
  if (chosen || event.key === 'Escape') state.setSlashQuery(undefined)
  else if (event.key === 'ArrowDown') state.setSlashActiveIndex((index + 1) % commands.length)
  else if (event.key === 'ArrowUp') state.setSlashActiveIndex((index - 1 + commands.length) % commands.length)
  else return false
  event.preventDefault()
  event.stopPropagation()
  return true
}

function commandChosenBy(event: KeyboardEvent, state: SlashListState): SlashCommandEntry | undefined {
  const { key, shiftKey, ctrlKey, metaKey, altKey } = event
  if (shiftKey) return undefined
  if (key === 'Enter' || key === 'Tab') return state.filteredCommands[state.slashActiveIndex]
  // A space chooses a command only if its whole name has been typed. Otherwise it stays an
  // ordinary space.
  if (key !== ' ' || ctrlKey || metaKey || altKey) return undefined
  const typed = (state.slashQuery ?? '').replace(/^\$/, '').toLowerCase()
  return state.filteredCommands.find((command) =>
    [commandLabel(command), command.id].some((name) => name.toLowerCase() === typed),
  )
}
