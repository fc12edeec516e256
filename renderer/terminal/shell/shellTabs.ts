import * as z from 'zod'
import { pathBaseName } from '../../runtime/values/fileTypes.ts'

export const ShellTabSchema = z.object({
  /** The tab's shell on the host has the same id. */
  id: z.string(),
  projectId: z.string(),
  title: z.string(),
  createdAt: z.string(),
  worktreePath: z.string().optional(),
  /** The project action that runs in this tab. */
  runActionId: z.string().optional(),
  splitId: z.string().optional(),
  splitTitle: z.string().optional(),
  /** Whether the first shell has ended while the second one is still running. */
  mainExited: z.boolean().optional(),
})
export type ShellTab = z.infer<typeof ShellTabSchema>

export const newShellId = () => `shell:${crypto.randomUUID()}`

export function tabsOfScope(
  tabs: readonly ShellTab[],
  projectId: string | null,
  worktreePath?: string | null,
): ShellTab[] {
  return tabs.filter(
    (tab) => tab.projectId === projectId && (tab.worktreePath ?? null) === (worktreePath ?? null),
  )
}

/** Returns the next or previous tab. If none is active, this starts from the last one. */
export function neighbourTab<Tab extends { id: string }>(
  tabs: readonly Tab[],
  activeTabId: string | null,
  direction: 'next' | 'previous',
): Tab | undefined {
  if (tabs.length < 2) return undefined
  const active = tabs.findIndex(({ id }) => id === activeTabId)
  return tabs.at(((active < 0 ? tabs.length - 1 : active) + (direction === 'next' ? 1 : -1)) % tabs.length)
}

/**
 * Returns a title for the path or name of a program. Undefined for the WSL launcher, whose name isn't
 * helpful.
 */
export function tabTitleOf(program: string): string | undefined {
  const name = pathBaseName(program)
  const title = name.replace(/\.[^.]+$/, '') || name
  return title === 'wsl' || title === '' ? undefined : title
}

type Titles = { title: string; splitTitle?: string | undefined }

/**
 * Adds a number to the title of a terminal if another one beside it already has that title. Most shells report
 * the name of their folder, which is the same for all of them. `current` is the terminal's present title. Its
 * number stays when others are closed.
 */
export function distinctTitle(title: string, beside: readonly Titles[], current = ''): string {
  const taken = new Set(beside.flatMap((tab) => [tab.title, tab.splitTitle]))
  const isNumbered = current.startsWith(`${title} `) && /^\d+$/.test(current.slice(title.length + 1))
  if (isNumbered && !taken.has(current)) return current
  for (let number = 2, free = title; ; number += 1) {
    if (!taken.has(free)) return free
    free = `${title} ${number}`
  }
}

export function terminalScopeLabel(projectName: string, worktreePath?: string | null): string {
  const folder = pathBaseName(worktreePath ?? '')
  return folder ? `${projectName} / ${folder}` : projectName
}
