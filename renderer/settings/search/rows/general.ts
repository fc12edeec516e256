/*
 * Describes the rows of the general settings, from language to startup and power. Most conditions
 * are plain flags that `isSettingsEntryVisible` compares with the kind of window; one row instead
 * depends on another setting. The texts are wrapped in `msg` and translated only when they are
 * used, so a change of language doesn't need new entries.
 */
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

/**
 * Flags on one row must all be met. The two startup rows have `desktopOnly` and `windowsOnly`, so
 * they are hidden on other systems, and on Windows too if the session is remote. `desktopOnly`
 * tests for a remote session, not for the size of the window.
 */
export const GENERAL_ROWS = defineRows('general', {
  language: {
    title: msg('Language'),
    description: msg('For the interface, dates and numbers. Anything not translated yet stays in English.'),
    keywords: 'locale translation',
  },
  commitPrLanguage: {
    title: msg('Commit and pull request language'),
    description: msg('The language of the commit messages and descriptions that agents write for you.'),
    keywords: 'git pr generated',
  },
  defaultNewThread: {
    title: msg('New threads open'),
    description: msg('In place of the current view, or in a pane beside it.'),
    keywords: 'draft page panel split',
    desktopOnly: true,
  },
  launchAtStartup: {
    title: msg('Launch at startup'),
    description: msg('Start Quorvane when you sign in.'),
    keywords: 'autostart login boot launch',
    desktopOnly: true,
    windowsOnly: true,
  },
  startMinimized: {
    title: msg('Start minimised'),
    description: msg('Leave the window closed or minimised when Quorvane launches at startup.'),
    keywords: 'autostart hidden tray',
    desktopOnly: true,
    windowsOnly: true,
  },
  homeScope: {
    title: msg('Home project'),
    description: msg('Offer your home folder as a project, for threads that belong to none.'),
    keywords: 'scope',
    desktopOnly: true,
  },
  newsLine: {
    title: msg('News line'),
    description: msg('Show tips and news above a new thread.'),
  },
  newsLineActivity: {
    title: msg('Your activity in the news line'),
    description: msg('Also show items based on your own usage.'),
    // This setting only refines what the news line shows, so the row is hidden while the line is
    // off. The store is read on each call, because the user can turn the line on or off after this
    // module has loaded.
    isOffered: () => useSharedSettingsStore.getState().newsLineEnabled,
  },
  sidebarShortcuts: {
    title: msg('Sidebar shortcuts'),
    description: msg('The links at the bottom of the sidebar, and their order.'),
    keywords: 'pin footer',
  },
  preventSleep: {
    title: msg('Keep the computer awake'),
    description: msg("When it shouldn't go to sleep."),
    keywords: 'prevent power suspend',
    desktopOnly: true,
  },
  preventScreenLock: {
    title: msg('Keep the screen on'),
    description: msg("When it shouldn't dim or lock."),
    keywords: 'prevent display awake',
    desktopOnly: true,
  },
  closeToTray: {
    title: msg('Keep running after the window closes'),
    description: msg(
      'Agents keep working until you quit Quorvane from its icon beside the clock or in its terminal.',
    ),
    keywords: 'tray background quit',
    desktopOnly: true,
  },
  editorLsp: {
    title: msg('Language servers'),
    description: msg('Completions and diagnostics in the file editor, from the servers on this machine.'),
    keywords: 'lsp',
    desktopOnly: true,
  },
})
