/*
 * Describes the rows of the usage page for the settings search.
 */
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/**
 * The two sidebar rows share the keywords meter and rail, so a search for either word finds both
 * of them. Only showInSidebar has the keyword limits. The words in keywords are matched in
 * addition to the title and the description.
 */
export const USAGE_ROWS = defineRows('usage', {
  showInSidebar: {
    title: msg('Usage in the sidebar'),
    description: msg('A ring for each provider, under your projects.'),
    keywords: 'meter rail limits',
  },
  sidebarVisibility: {
    title: msg('Providers in the sidebar'),
    description: msg('Providers that get a ring.'),
    keywords: 'hide meter rail',
  },
  showEstimatedCost: {
    title: msg('Estimated cost'),
    description: msg(
      'Show the costs that agents calculate from prices. With a plan, you pay a different amount.',
    ),
    keywords: 'money price spend dollars tokens',
  },
  autoRefreshMinutes: {
    title: msg('Minutes between refreshes'),
    description: msg('How often the usage is updated. 0 turns this off.'),
    keywords: 'automatic interval update',
  },
})
