import { type ReactNode, useState } from 'react'
import { ConfirmDialog } from '../../../frame/controls/ConfirmDialog.tsx'
import { SheetMenuList } from '../../../frame/controls/menu/SheetMenuList.tsx'
import { MobileSheet } from '../../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'

/**
 * Asks for confirmation before removing a host, because its pairing link can't be used again. The caller must
 * render `question`.
 */
export function useServerRemoval(server: RemoteServer, isPhone: boolean) {
  const [isAsking, setAsking] = useState(false)
  const key = remoteServerConnectionKey(server)
  const { removeServer, listEnvironmentDependents } = useRemoteServersStore.getState()
  function remove(): void {
    setAsking(false)
    removeServer(key, { cascadeEnvironments: true }).catch(showFailure)
  }
  const Question = isPhone ? QuestionInSheet : QuestionInDialog
  const question = isAsking && (
    <Question
      title={t('Remove {name}?', { name: server.label })}
      lines={whatGoes(server, listEnvironmentDependents(key))}
      onConfirm={remove}
      onClose={() => setAsking(false)}
    />
  )
  return { remove: () => setAsking(true), question }
}

function whatGoes({ transport }: RemoteServer, dependents: readonly RemoteServer[]): string[] {
  const names = dependents.map(({ label }) => label).join(', ')
  return [
    t('Its projects and threads disappear from this client. They stay on the host, and you can pair again.'),
    t('Terminals that you opened there are closed. Unsent messages are kept for when you pair again.'),
    ...(names ? [t('This also removes the hosts that are reached through it: {names}', { names })] : []),
    ...(transport?.kind === 'ssh' ? [t('Quorvane keeps running on that machine, with its agents.')] : []),
  ]
}

type Props = { title: string; lines: readonly string[]; onConfirm: () => void; onClose: () => void }

function QuestionInDialog({ lines, ...rest }: Props): ReactNode {
  return <ConfirmDialog isOpen body={lines.join(' ')} confirmLabel={t('Remove')} {...rest} />
}

function QuestionInSheet({ title, lines, onConfirm, onClose }: Props): ReactNode {
  return (
    <MobileSheet label={title} closeLabel={t('Cancel')} onClose={onClose}>
      <div className="m-sheet-head">{title}</div>
      <div className="flex flex-col gap-2 px-4 pb-3 text-sm text-muted">
        {lines.map((line) => (
          <p key={line}>{line}</p>
        ))}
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
