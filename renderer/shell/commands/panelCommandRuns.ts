/*
 * Runs the commands that act on terminals, the file editor and the browser's address bar.
 * Arguments written in a key binding pass through one forgiving schema, so a bad value acts like a
 * missing one. Each function reads the stores with `getState()` when it runs, so it works on the
 * state of that moment. The last two functions start from the element in focus instead of the
 * focused pane.
 */
import * as z from 'zod'
import { lazy } from '../../contracts/kit.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { closeEditorTab } from '../../files/editor/unsavedChanges.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isInCodeEditor, isInTerminal, resolveFocusTarget } from './focusTargets.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { launchShell } from '../../terminal/shell/startShell.ts'
import { runShellScript } from '../../terminal/shell/runShellScript.ts'
import { useHomeShellTabsStore } from '../../terminal/shell/useHomeShellTabsStore.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'
import { openFilesPanel } from '../../threads/actions/panels/openFilesPanel.ts'
import { showTerminalPanel } from '../../threads/actions/terminals/projectTerminal.ts'
import { resolveCommandTarget } from './resolveCommandTarget.ts'

/** The `args` of a key binding are written by hand. Values of the wrong type are ignored. */
const BindingArgsSchema = lazy(() => {
  // Each field catches its own error, so one bad value doesn't discard the others: `{ command:
  // 'ls', lineNumber: '4' }` keeps the command and loses only the line number.
  const text = z.string().optional().catch(undefined)
  const lineNumber = z.number().optional().catch(undefined)
  // The outer `catch` covers arguments that aren't an object at all, such as `undefined` for a
  // binding without `args`.
  return z.object({ command: text, name: text, worktreePath: text, path: text, lineNumber }).catch({})
})

export async function runTerminalCommand(args: unknown): Promise<void> {
  const target = resolveCommandTarget()
  // The defaults replace only `undefined`. A `worktreePath` of the wrong type has become
  // `undefined` by now and falls back to the target's, but an empty string stays empty.
  const { command, name = 'command', worktreePath = target.worktreePath } = BindingArgsSchema.parse(args)
  if (!command?.trim()) return void toast.warning(t('terminal.command.run requires args.command.'))
  const { project } = target
  if (!project) return
  const shell = useShellTabStore.getState()
  const tab = shell.addTab(project.id, name, worktreePath)
  if (useSharedSettingsStore.getState().autoShowTerminalPanel)
    showTerminalPanel(shell, { projectId: project.id, worktreePath })
  shell.setActiveTab(tab.id)
  // The promise is kept rather than awaited, so that the command below is registered while the
  // shell is still starting.
  const launched = launchShell(
    { shellId: tab.id, projectLocation: project.location, ...(worktreePath && { worktreePath }) },
    name,
  )
  // Call this before the shell has started, because it waits for the shell's first prompt to type the command
  // there.
  const takeBack = runShellScript(tab.id, command, project.remoteServerId)
  if (!(await launched)) takeBack()
}

export async function openEditorFromArgs(
  project: Project,
  worktreePath: string | undefined,
  args: unknown,
): Promise<void> {
  const { path, lineNumber } = BindingArgsSchema.parse(args)
  // With a path and an editor that already has a root, the panel is left alone and the file opens
  // directly. Without a path, opening the panel is all that happens.
  if (!path?.trim() || !useFileEditorStore.getState().rootContext) openFilesPanel(project.id, worktreePath)
  if (!path?.trim()) return
  // Compares with `undefined` so that a line number of 0 is still passed on.
  await useFileEditorStore
    .getState()
    .openFile(path, 'fullscreen', false, lineNumber === undefined ? {} : { lineNumber })
}

export async function closeActiveEditorTab(): Promise<void> {
  const { activePath } = useFileEditorStore.getState()
  if (activePath) await closeEditorTab(activePath)
}

export function cycleTabsInFocus(direction: 'next' | 'previous', target: unknown): void {
  const element = resolveFocusTarget(target)
  if (isInCodeEditor(element)) useFileEditorStore.getState().cycleTab(direction)
  else if (isInTerminal(element)) {
    // Terminals inside a `data-global-terminal` element keep their tabs in a store of their own.
    const tabs = element?.closest('[data-global-terminal]') ? useHomeShellTabsStore : useShellTabStore
    tabs.getState().cycleTab(direction)
  }
}

export function focusBrowserAddressBar(target: unknown): void {
  // Prefers the browser that contains the focus. If the focus is elsewhere, takes the first one in
  // the document.
  const browser =
    resolveFocusTarget(target)?.closest('[data-quorvane-browser]') ??
    document.querySelector('[data-quorvane-browser]')
  const address = browser?.querySelector<HTMLInputElement>('[data-quorvane-browser-address]')
  address?.focus()
  address?.select()
}
