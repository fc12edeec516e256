/*
 * Gives the skills, plugins and crews pages one search entry each, titled with the name of the
 * page.
 */
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/* The search entries of pages that consist of a single list. */

export const SKILLS_ROWS = defineRows('skills', {
  manage: {
    title: msg('Skills'),
    description: msg('Enable, edit, import and delete instructions for your agents.'),
    keywords: 'SKILL.md slash commands',
  },
})

/**
 * The anchor becomes `plugins.marketplace`, from the section and the key, not from the title.
 */
export const PLUGINS_ROWS = defineRows('plugins', {
  marketplace: {
    title: msg('Plugins'),
    description: msg('Skills and tools that belong together, from your own sources.'),
    keywords: 'marketplace catalog extensions install',
  },
})

/**
 * The keywords add words that the title and description lack, such as "roles".
 */
export const CREWS_ROWS = defineRows('crews', {
  list: {
    title: msg('Crews'),
    description: msg('Teams of agents: a lead and its helpers.'),
    keywords: 'team helpers roles',
  },
})
