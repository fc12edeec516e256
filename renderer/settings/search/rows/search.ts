/*
 * Holds the search texts for the settings of file search. The keywords add words that the visible
 * texts lack, such as gitignore or glob.
 */
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

export const SEARCH_ROWS = defineRows('search', {
  useIgnoreFiles: {
    title: msg('Use ignore files'),
    description: msg('File search skips what git ignores.'),
    keywords: 'gitignore',
  },
  excludePatterns: {
    title: msg('Exclude patterns'),
    description: msg('Files and folders that file search skips.'),
    keywords: 'glob ignore node_modules',
  },
})
