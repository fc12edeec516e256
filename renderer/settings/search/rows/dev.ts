/*
 * Describes the single developer row, which `devOnly` hides unless the window runs a development
 * build.
 */
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

export const DEV_ROWS = defineRows('dev', {
  disableCliHookPlugin: {
    title: msg('Disable the hook plugin'),
    description: msg('Start command-line agents without the plugin that reports their state.'),
    keywords: 'cli',
    devOnly: true,
  },
})
