/*
 * Asks before removing a paired host and then carries out the removal. Calling the returned
 * `remove` first looks up the programs that would end. Storing that list is what makes the
 * question appear, as a sheet on a phone and as a dialog elsewhere. Confirming clears the list and
 * starts the removal, while cancelling only clears it.
 */
import { type ReactNode, useState } from 'react'
import { ConfirmDialog } from '../../../frame/controls/ConfirmDialog.tsx'
import { NamedList } from '../../../frame/controls/NamedList.tsx'
import { SheetMenuList } from '../../../frame/controls/menu/SheetMenuList.tsx'
import { MobileSheet } from '../../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { listEndingPrograms } from '../../../remote/servers/removeServer.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'
import { stoppedPrograms } from '../../../terminal/shell/folderPrograms.ts'

/**
 * Asks for confirmation before removing a host, because its pairing link can't be used again. The caller must
 * render `question`.
 */
export function useServerRemoval(server: RemoteServer, isPhone: boolean) {
  /** The programs that would end. Set while the question is shown. */
  const [programs, setPrograms] = useState<readonly string[]>()
  const key = remoteServerConnectionKey(server)
  // Read without a subscription, so a change in the store alone doesn't rerender this hook. The
  // dependents are looked up again in each render that shows the question.
  const { removeServer, listEnvironmentDependents } = useRemoteServersStore.getState()
  function remove(): void {
    // Closes the question before the removal has finished, so a failure is reported by
    // `showFailure` and not inside the question.
    setPrograms(undefined)
    // The cascade must match the text from `whatGoes`, which tells the user that the hosts reached
    // through this one go too.
    removeServer(key, { cascadeEnvironments: true }).catch(showFailure)
  }
  const Question = isPhone ? QuestionInSheet : QuestionInDialog
  // An empty array is truthy, so the question also appears if no program would end. Only
  // `undefined` hides it.
  const question = programs && (
    <Question
      title={t('Remove {name}?', { name: server.label })}
      lines={whatGoes(server, listEnvironmentDependents(key))}
      programs={programs}
      onConfirm={remove}
      onClose={() => setPrograms(undefined)}
    />
  )
  // This `remove` only opens the question. The inner function of the same name does the removal,
  // after the user confirms.
  return { remove: () => void listEndingPrograms(key).then(setPrograms), question }
}

function whatGoes({ transport }: RemoteServer, dependents: readonly RemoteServer[]): string[] {
  // Dependents labelled `A` and `B` give `A, B`. Without dependents the string is empty, which
  // leaves out the sentence about them below.
  const names = dependents.map(({ label }) => label).join(', ')
  return [
    t('Its projects and threads disappear from this client. They stay on the host, and you can pair again.'),
    t('Terminals that you opened there will be closed. Unsent messages are kept for when you pair again.'),
    ...(names ? [t('This also removes the hosts that are reached through it: {names}', { names })] : []),
    ...(transport?.kind === 'ssh' ? [t('Quorvane keeps running on that machine, with its agents.')] : []),
  ]
}

type Props = {
  title: string
  lines: readonly string[]
  programs: readonly string[]
  onConfirm: () => void
  onClose: () => void
}

/**
 * `rest` hands the title and both callbacks to the dialog unchanged.
 */
function QuestionInDialog({ lines, programs, ...rest }: Props): ReactNode {
  const body = (
    <div className="flex flex-col gap-2 wrap-anywhere">
      <p>{lines.join(' ')}</p>
      <NamedList heading={stoppedPrograms()} names={programs} />
    </div>
  )
  return <ConfirmDialog isOpen body={body} confirmLabel={t('Remove')} {...rest} />
}

function QuestionInSheet({ title, lines, programs, onConfirm, onClose }: Props): ReactNode {
  // Closing the sheet and choosing "Cancel" both end in `onClose`. Only the entry with the id
  // `remove` confirms.
  return (
    <MobileSheet label={title} closeLabel={t('Cancel')} onClose={onClose}>
      <div className="m-sheet-head">{title}</div>
      <div className="flex flex-col gap-2 px-4 pb-3 text-sm text-muted">
        {lines.map((line) => (
          <p key={line}>{line}</p>
        ))}
        <NamedList heading={stoppedPrograms()} names={programs} />
      </div>
      <SheetMenuList
        entries={[
          { id: 'remove', label: t('Remove'), variant: 'danger' },
          { id: 'cancel', label: t('Cancel') },
        ]}
        onChoose={(id) => (id === 'remove' ? onConfirm() : onClose())}
      />
    </MobileSheet>
  )
}
