import * as z from 'zod'
import { pathBaseName } from '../../runtime/values/fileTypes.ts'

export const ShellTabSchema = z.object({
  /** Also the id of its shell at the host. */
  id: z.string(),
  projectId: z.string(),
  title: z.string(),
  createdAt: z.string(),
  worktreePath: z.string().optional(),
  /** The project action that runs in it. */
  runActionId: z.string().optional(),
  splitId: z.string().optional(),
  splitTitle: z.string().optional(),
  /** Its first shell has ended, the second lives on. */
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

/** Counted from the last tab when none of them is selected. */
export function neighbourTab<Tab extends { id: string }>(
  tabs: readonly Tab[],
  activeTabId: string | null,
  direction: 'next' | 'previous',
): Tab | undefined {
  if (tabs.length < 2) return undefined
  const active = tabs.findIndex(({ id }) => id === activeTabId)
  return tabs.at(((active < 0 ? tabs.length - 1 : active) + (direction === 'next' ? 1 : -1)) % tabs.length)
}

/** From the path or name that a program reports. None for the launcher of WSL, which says nothing. */
export function tabTitleOf(program: string): string | undefined {
  const name = pathBaseName(program)
  const title = name.replace(/\.[^.]+$/, '') || name
  return title === 'wsl' || title === '' ? undefined : title
}

export function terminalScopeLabel(projectName: string, worktreePath?: string | null): string {
  const folder = pathBaseName(worktreePath ?? '')
  return folder ? `${projectName} / ${folder}` : projectName
}
