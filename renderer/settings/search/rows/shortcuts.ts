/*
 * Makes the row for keyboard shortcuts findable, also by words such as hotkey or chord.
 */
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

export const SHORTCUT_ROWS = defineRows('shortcuts', {
  keybindings: {
    title: msg('Keyboard shortcuts'),
    description: msg('Press a shortcut to change it.'),
    keywords: 'keys bindings hotkey chord',
  },
})
