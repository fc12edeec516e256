import * as z from 'zod'

export const DEFAULT_SIDEBAR_SHORTCUTS = ['pullRequests', 'githubActions', 'schedules'] as const

/** A built-in shortcut, or a settings section that the user pinned to the sidebar. */
export const SidebarShortcutIdSchema = z.union([
  z.enum(DEFAULT_SIDEBAR_SHORTCUTS),
  z.templateLiteral(['settings:', z.string().min(1)]),
])
export type SidebarShortcutId = z.infer<typeof SidebarShortcutIdSchema>

/** Removes duplicates and adds missing built-in shortcuts. */
export function completeSidebarShortcutOrder(order: readonly SidebarShortcutId[]): SidebarShortcutId[] {
  return [...new Set([...order, ...DEFAULT_SIDEBAR_SHORTCUTS])]
}
