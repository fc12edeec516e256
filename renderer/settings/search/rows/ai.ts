/*
 * Describes the settings rows for the jobs that the app hands to AI models. None of them has a
 * condition, so they are visible in each kind of window.
 */
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/**
 * `defineRows` builds the anchors from these keys, such as `ai.titleGeneration`, so renaming a key
 * changes its anchor too.
 */
export const AI_ROWS = defineRows('ai', {
  titleGeneration: {
    title: msg('Thread titles'),
    description: msg('Names a new thread after its first message.'),
    keywords: 'ai model generation',
  },
  commitMessageGeneration: {
    title: msg('Commit messages'),
    description: msg('Writes the message when you leave it empty.'),
    keywords: 'ai model generation git',
  },
  conflictResolver: {
    title: msg('Conflict resolver'),
    description: msg('Resolves merge conflicts and fixes pull requests, each in a separate thread.'),
    keywords: 'ai model git automation review',
  },
})
