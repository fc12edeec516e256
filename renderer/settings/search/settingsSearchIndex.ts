/*
 * Joins the rows of the settings pages into the flat index that searchSettings uses by default.
 * Each page's module supplies an object of rows, and a page whose object isn't in PAGES can't be
 * found by the search.
 */
import type { SettingsSearchEntry } from './defineRows.ts'
import { AGENTS_GENERAL_ROWS } from './rows/agentsGeneral.ts'
import { AI_ROWS } from './rows/ai.ts'
import { APPEARANCE_ROWS } from './rows/appearance.ts'
import { AUDIO_ROWS } from './rows/audio.ts'
import { BROWSER_ROWS } from './rows/browser.ts'
import { DEV_ROWS } from './rows/dev.ts'
import { CREWS_ROWS, PLUGINS_ROWS, SKILLS_ROWS } from './rows/extensions.ts'
import { GENERAL_ROWS } from './rows/general.ts'
import { GIT_ROWS } from './rows/git.ts'
import { MCP_SERVERS_ROWS } from './rows/mcpServers.ts'
import { MEMORY_ROWS } from './rows/memory.ts'
import { NOTIFICATION_ROWS } from './rows/notifications.ts'
import { PAGE_ROWS } from './rows/pages.ts'
import { PRIVACY_ROWS } from './rows/privacy.ts'
import { SEARCH_ROWS } from './rows/search.ts'
import { SHORTCUT_ROWS } from './rows/shortcuts.ts'
import { TERMINAL_ROWS } from './rows/terminal.ts'
import { THREADS_ROWS } from './rows/threads.ts'
import { USAGE_ROWS } from './rows/usage.ts'
import { WORKTREES_ROWS } from './rows/worktrees.ts'

/** The rows of all pages. Results with the same score keep this order. */
const PAGES: Record<string, SettingsSearchEntry>[] = [
  GENERAL_ROWS,
  APPEARANCE_ROWS,
  NOTIFICATION_ROWS,
  PRIVACY_ROWS,
  SHORTCUT_ROWS,
  AUDIO_ROWS,
  THREADS_ROWS,
  GIT_ROWS,
  WORKTREES_ROWS,
  SEARCH_ROWS,
  BROWSER_ROWS,
  AGENTS_GENERAL_ROWS,
  AI_ROWS,
  SKILLS_ROWS,
  MEMORY_ROWS,
  PLUGINS_ROWS,
  CREWS_ROWS,
  MCP_SERVERS_ROWS,
  USAGE_ROWS,
  TERMINAL_ROWS,
  PAGE_ROWS,
  DEV_ROWS,
]

/**
 * Built once when the module loads. Conditions that can change later therefore have to stay in the
 * entries as functions, such as isOffered. The page order of PAGES and the key order inside each
 * page carry over, and since sorting is stable, a privacy row comes before a shortcuts row with
 * the same score.
 */
export const SETTINGS_SEARCH_INDEX: readonly SettingsSearchEntry[] = PAGES.flatMap((rows) =>
  Object.values(rows),
)
