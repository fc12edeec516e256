/*
 * Holds the query of the command list and derives the rest from it on each render: the matching
 * commands, the active row and whether the list is shown. The editor reports query changes through
 * `inputProps`, and `handleKey` passes keys on with the state of the current render. An undefined
 * query means that there is no list.
 */
import { type KeyboardEvent, type RefObject, useId, useState } from 'react'
import type { SlashCommandEntry } from '../../../contracts/records/agents/capabilities.ts'
import { lookForNewSkills } from '../../../extensions/skills/useSkillScan.ts'
import type { ComposerInputHandle } from '../../types.ts'
import { useActiveIndex } from '../useActiveIndex.ts'
import { handleSlashListKey } from './handleSlashListKey.ts'
import { filterSlashCommands } from './matchSlashCommand.ts'

/**
 * Connects an editor with its command list. Pass `inputProps` to `ComposerInput` and `listProps` to
 * `SlashCommandList`, and call `handleKey` in `onInterceptKey`.
 */
export function useSlashList(
  commands: readonly SlashCommandEntry[],
  mentionRef: RefObject<ComposerInputHandle | null>,
) {
  const listId = useId()
  const [slashQuery, setSlashQuery] = useState<string>()
  const filteredCommands = filterSlashCommands(commands, slashQuery)
  // The section is part of the key, so a skill and another command with the same id remain
  // separate rows.
  const { activeIndex, setActiveIndex } = useActiveIndex(
    slashQuery,
    filteredCommands.map(({ section, id }) => `${section}:${id}`),
  )
  // A query without matches also hides the list, but it is kept, so deleting a letter can bring
  // the list back.
  const isShown = filteredCommands.length > 0

  function changeQuery(query: string | undefined): void {
    // Looks for skills only when a query begins, not at each further letter.
    if (slashQuery === undefined && query !== undefined) lookForNewSkills()
    setSlashQuery(query)
  }

  return {
    isShown,
    close: () => setSlashQuery(undefined),
    handleKey: (event: KeyboardEvent) =>
      isShown &&
      handleSlashListKey(event, {
        filteredCommands,
        slashActiveIndex: activeIndex,
        setSlashActiveIndex: setActiveIndex,
        slashQuery,
        setSlashQuery,
        mentionRef,
      }),
    inputProps: {
      slashCommands: commands,
      onSlashCommandChange: changeQuery,
      commandListId: isShown ? listId : undefined,
      commandActiveDescendant: isShown ? `${listId}-option-${activeIndex}` : undefined,
    },
    listProps: {
      listId,
      commands: filteredCommands,
      query: slashQuery,
      activeIndex,
      onActiveIndexChange: setActiveIndex,
      onSelect: (command: SlashCommandEntry) => mentionRef.current?.insertSlashCommand(command),
    },
  }
}
