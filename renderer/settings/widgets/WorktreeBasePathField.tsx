/*
 * Shows and changes the folder for worktrees, where an empty path stands for the default. For WSL
 * the path is typed, and the edit is saved through `useEditedText`. Otherwise, a button opens a
 * folder picker: the one for remote hosts if `remoteDesktopId` is set, or else `pickFolder`. Both
 * ways end in `onChange`, as does the button that clears the path.
 */
import { Input } from '@heroui/react/input'
import { Folder, X } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { RemoteHostFolderPicker } from '../../projects/dialogs/MachineFolderPicker.tsx'
import { PathText } from '../../projects/dialogs/PathText.tsx'
import { pickFolder } from '../../projects/create/pickFolder.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useEditedText } from './useEditedText.ts'

type Props = {
  isWsl: boolean
  /** Empty if no folder is set. */
  value: string
  /**
   * An empty string restores the default folder.
   */
  onChange: (path: string) => void
  defaultPath?: string
  /** The paired machine whose folders the user can browse. */
  remoteDesktopId?: string | undefined
}

export function WorktreeBasePathField({
  isWsl,
  value,
  onChange,
  defaultPath = '~/.quorvane/worktrees',
  remoteDesktopId,
}: Props) {
  // Trims only on saving, so spaces can be typed in between. Without WSL nothing is typed, and
  // `field.value` is simply the stored value.
  const field = useEditedText(value, (path) => onChange(path.trim()))
  // Only used for the remote picker, which stays mounted until it calls `onClose`.
  const [isPicking, setIsPicking] = useState(false)
  const title = t('Choose a folder for worktrees')

  function pick() {
    // The remote picker is rendered below, whereas `pickFolder` returns a promise. An empty result
    // from it keeps the stored path, and a rejection is shown as a failure.
    if (remoteDesktopId) setIsPicking(true)
    else pickFolder(value || undefined).then((path) => path && onChange(path), showFailure)
  }
  return (
    <div className="flex w-80 max-w-full items-center gap-1">
      {isWsl ? (
        // The folder dialog can't open folders inside a WSL distribution, so the user types the path.
        <Input
          aria-label={t('Folder for worktrees in WSL')}
          className="min-w-0 flex-1 font-mono"
          spellCheck={false}
          placeholder={defaultPath}
          {...field}
        />
      ) : (
        <Button
          variant="secondary"
          className="min-w-0 flex-1 shrink justify-start font-normal"
          isDisabled={!remoteDesktopId && isRemoteHttpWebsocketTransport()}
          onPress={pick}
        >
          <Folder aria-hidden />
          <span className="sr-only">{title}</span>
          <span className="flex min-w-0">
            <PathText path={value || defaultPath} />
          </span>
        </Button>
      )}
      <IconButton label={t('Use the default folder')} isDisabled={!field.value} onPress={() => onChange('')}>
        <X />
      </IconButton>
      {isPicking && remoteDesktopId && (
        <RemoteHostFolderPicker
          desktopId={remoteDesktopId}
          title={title}
          initialPath={value || undefined}
          onSelect={onChange}
          onClose={() => setIsPicking(false)}
        />
      )}
    </div>
  )
}
