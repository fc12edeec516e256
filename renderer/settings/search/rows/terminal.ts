/*
 * Describes the rows of the terminal page for the settings search. Titles and descriptions go
 * through msg, while keywords stay plain strings. Flags limit the windows in which a row is
 * offered, and rows without a flag, such as the fonts and the scroll speed, have no limit here.
 */
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/**
 * Spread into the shell rows, so that they share one condition. The flags are independent:
 * windowsOnly alone doesn't make a row desktop-only.
 */
const onWindows = { desktopOnly: true, windowsOnly: true }

/**
 * The key of a row becomes the second part of its anchor, so scrollSpeed is found as
 * terminal.scrollSpeed, and renaming a key changes the anchor that search results carry.
 */
export const TERMINAL_ROWS = defineRows('terminal', {
  terminalPosition: {
    title: msg('Terminal position'),
    description: msg('Where the terminal panel opens.'),
    keywords: 'right bottom dock',
    desktopOnly: true,
  },
  windowsShell: {
    title: msg('Terminal shell'),
    description: msg('The shell of new terminals.'),
    keywords: 'powershell cmd',
    ...onWindows,
  },
  windowsInternalShell: {
    title: msg('Shell for commands'),
    description: msg(
      'Runs what Quorvane starts without a terminal, such as the cleanup script of a worktree.',
    ),
    keywords: 'powershell internal',
    ...onWindows,
  },
  windowsShellArguments: {
    title: msg('Shell arguments'),
    description: msg('Given to the shell of each new terminal.'),
    ...onWindows,
  },
  autoShowTerminalPanel: {
    title: msg('Open the terminal automatically'),
    description: msg('When a command or a project action starts a shell.'),
    keywords: 'auto show panel',
    desktopOnly: true,
  },
  collapseTerminalComposer: {
    title: msg('Collapse the composer of terminal threads'),
    description: msg(
      'Leaves more room for an agent that runs in a terminal: the controls appear when you type.',
    ),
    desktopOnly: true,
  },
  cliPickerTarget: {
    title: msg('Send picked page elements to'),
    description: msg('For threads whose agent runs in a terminal.'),
    keywords: 'cli picker browser',
    desktopOnly: true,
  },
  terminalFontFamily: {
    title: msg('Terminal font'),
    description: msg('Choose an installed font, or type its name.'),
    keywords: 'family typeface monospace',
  },
  agentTerminalFontSize: {
    title: msg('Agent terminal font size'),
    description: msg('For agents that run in a terminal.'),
    keywords: 'text',
  },
  terminalPanelFontSize: {
    title: msg('Terminal panel font size'),
    description: msg('For your own shells.'),
    keywords: 'text',
  },
  scrollSpeed: {
    title: msg('Scroll speed'),
    description: msg('How far the mouse wheel scrolls a terminal.'),
    keywords: 'mouse sensitivity',
  },
})
