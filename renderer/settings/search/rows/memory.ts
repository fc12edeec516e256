import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

export const MEMORY_ROWS = defineRows('memory', {
  memory: {
    title: msg('Memory'),
    description: msg('What all your agents should know.'),
  },
  enabled: {
    title: msg('Use memory'),
    description: msg('Agents read your notes before they begin a new thread in Chat, not in CLI.'),
    keywords: 'remember recall',
  },
  learning: {
    title: msg('Learn from threads'),
    description: msg('Once a day, an agent saves what you have told your agents to remember.'),
    keywords: 'remember automatically',
  },
  entries: {
    title: msg('Memories'),
    description: msg('Notes for all projects or for one.'),
    keywords: 'notes entries pin',
  },
  sync: {
    title: msg('Share with paired machines'),
    description: msg(
      'Your machines exchange all notes, including private ones. Agents here then follow the notes from there, too.',
    ),
    keywords: 'sync hosts',
  },
  dream: {
    title: msg('Tidy up'),
    description: msg(
      "An agent merges duplicate notes. Pinned notes and those that you wrote yourself don't change.",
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
