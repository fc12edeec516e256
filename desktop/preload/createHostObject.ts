import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { ProcedureInvocation, ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import type { ShellHost } from '../../renderer/contracts/shell/shellHost.ts'
import { bridgePorts } from './bridgePorts.ts'
import { followFileDrops, pickFiles } from './filePaths.ts'
import { guardKeys, matchesChord } from './guardKeys.ts'
import { openLink, type WindowLink } from './openLink.ts'
import type { PreloadValues } from './preloadValues.ts'
import { windowProcedures } from './windowProcedures.ts'

/**
 * Functions of `window.quorvaneHost` that the window implements itself. All others belong to the desktop
 * shell, and are called by name.
 */
export type WindowMembers = Pick<
  ShellHost,
  'invokeProcedure' | 'getDroppedFilePaths' | 'pickQuickComposerFiles' | keyof ReturnType<typeof bridgePorts>
>

export function createHostObject({ linkAddress, secret, values, functions, events }: PreloadValues): object {
  const link = openLink(linkAddress, secret)
  serveShell(link, values)
  const members: WindowMembers = {
    ...bridgePorts(link),
    invokeProcedure: (invocation) => invokeProcedure(link, invocation),
    getDroppedFilePaths: followFileDrops(link),
    pickQuickComposerFiles: () => pickFiles(link, {}),
  }
  return Object.freeze({
    ...values,
    ...Object.fromEntries(functions.map((name) => [name, (argument: unknown) => link.call(name, argument)])),
    ...Object.fromEntries(
      events.map((name) => [name, (listener: () => void) => link.listen(name, listener)]),
    ),
    ...members,
  })
}

function invokeProcedure(link: WindowLink, invocation: ProcedureInvocation): Promise<unknown> {
  // Derive the procedure's name from its channel. The catalogue of procedures also contains the name, but the
  // client already loads it, and it is too large for this script as well.
  const name = invocation.channel
    .replace('quorvane:', '')
    .replace(/-(.)/g, (_, letter: string) => letter.toUpperCase())
  return Object.hasOwn(windowProcedures, name)
    ? windowProcedures[name as keyof typeof windowProcedures](invocation.payload as never, link)
    : link.call('invokeProcedure', invocation)
}

/**
 * Handles what the desktop shell needs from every page, such as notifications. This works without the
 * client's help.
 */
function serveShell(link: WindowLink, { platform, windowKind }: PreloadValues['values']): void {
  const tell = (name: string, argument?: unknown) => ignoreFailure(link.call(name, argument))

  // Let the desktop shell close the window. Browsers only let a page do that while its history has a single
  // entry, but in narrow windows, the client adds an entry for each screen.
  window.close = () => tell('closeWindow')

  const notifications = new Map<string, Notification>()
  link.listen('withdrawNotification', (threadId: string) => notifications.get(threadId)?.close())
  link.listen(
    'showNotification',
    ({ title, body, threadId, silent }: ProcedurePayload<'showNotification'>) => {
      // Show no notification while the user is in this thread's own window. The main window, which requested
      // the notification, only knows whether the user is in the main window itself.
      if (windowKind === 'thread' && document.hasFocus()) return
      const notification = new Notification(title, { body, silent })
      if (threadId) {
        notifications.get(threadId)?.close()
        notifications.set(threadId, notification)
      }
      notification.onclick = () => {
        notification.close()
        tell('openNotification', threadId)
      }
    },
  )

  let chords: string[] = []
  link.listen('quickComposerChords', (told: string[]) => (chords = told))
  guardKeys(platform === 'darwin', (event) => {
    if (!chords.some((chord) => matchesChord(chord, event))) return false
    if (!event.repeat) tell('toggleQuickComposer')
    return true
  })

  // Save the window's position. Browsers don't report that a window was moved, so do this when it is resized,
  // and when the user leaves or closes it.
  let resizing: number | undefined
  addEventListener('resize', () => {
    clearTimeout(resizing)
    resizing = window.setTimeout(() => tell('saveBounds'), 300)
  })
  for (const type of ['blur', 'beforeunload']) addEventListener(type, () => tell('saveBounds'))
}
