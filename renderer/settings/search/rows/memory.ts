/*
 * Describes the rows of the memory page, from the main switch to sharing and tidying up. The first
 * entry stands for the page as a whole. No row checks whether memory is turned on, so the search
 * finds them while it is off as well.
 */
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/**
 * The key repeats the section here, which gives the anchor `memory.memory`. The keys need to be
 * unique only within this call, because the section is put before each of them.
 */
export const MEMORY_ROWS = defineRows('memory', {
  memory: {
    title: msg('Memory'),
    description: msg('What all your agents should know.'),
  },
  enabled: {
    title: msg('Use memory'),
    description: msg('Agents read your memories before they begin a new thread in Chat, not in CLI.'),
    keywords: 'remember recall',
  },
  learning: {
    title: msg('Learn from threads'),
    description: msg('Once a day, an agent saves what you have told your agents to remember.'),
    keywords: 'remember automatically',
  },
  entries: {
    title: msg('Memories'),
    description: msg('Memories for all projects or for one.'),
    keywords: 'notes entries pin',
  },
  sync: {
    title: msg('Share with paired machines'),
    description: msg(
      'Your machines exchange all memories, including private ones. Agents here then also follow memories from the other machines.',
    ),
    keywords: 'sync hosts',
  },
  dream: {
    title: msg('Tidy up'),
    description: msg(
      "An agent merges duplicate memories. Pinned memories and those that you wrote yourself don't change.",
    ),
    keywords: 'dream consolidate duplicates',
    desktopOnly: true,
  },
  model: {
    title: msg('Agent for tidying up'),
    description: msg('The agent and model that read through your memories.'),
    keywords: 'dream model agent',
  },
})
