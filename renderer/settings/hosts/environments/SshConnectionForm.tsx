/*
 * Collects the details of an SSH machine and pairs this desktop with it. The typed text lives in
 * typedSshMachine, and the port error, the visible fields and the state of the Connect button are
 * derived from it on each render. Connecting hands the values to pairSshServer of the remote
 * servers store. Success discards the typed text before calling onConnected, and cancelling
 * discards it before calling onCancel. The alias suggestions and the file picker are both reached
 * through callHost.
 */
import { FolderOpen, Plug, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { useConfirmBeforeLeaving } from '../../../frame/controls/leavePage.ts'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { msg, t } from '../../../frame/text/t.ts'
import { useAsyncOperation } from '../../../frame/util/useAsyncOperation.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { typedSshMachine } from './typedMachines.ts'
import { requireSshTarget } from './requireSshTarget.ts'

/**
 * Links the Machine field to its datalist, so the field's list and the datalist's id must stay
 * equal.
 */
const ALIASES_ID = 'quorvane-ssh-hosts'
/** The longest label that is stored. Without a label, the machine's address is used, which can be longer. */
const MAX_LABEL_LENGTH = 100

/**
 * Each id is stored as the form's authentication value, so it must be one that the schema of
 * typedSshMachine accepts.
 */
const AUTHENTICATION = [
  { id: 'default', label: msg('System default') },
  { id: 'identity', label: msg('Identity file') },
] as const

const EMPTY_FORM = {
  label: '',
  target: '',
  portText: '',
  authentication: 'default',
  identityFile: '',
} as const

type Props = { onConnected: () => void; onCancel: () => void }

/** Adds a machine that this desktop reaches over SSH. The desktop starts a host there. */
export function SshConnectionForm({ onConnected, onCancel }: Props) {
  const [form, setForm] = typedSshMachine.useTyped(undefined, EMPTY_FORM)
  const { label, target, portText, authentication, identityFile } = form
  // Merges into the latest form instead of the rendered one, so a path that arrives after the file
  // picker closes doesn't undo edits made to other fields in the meantime.
  const change = (part: Partial<typeof form>) => setForm((before) => ({ ...before, ...part }))
  const [aliases, setAliases] = useState<string[]>([])
  const { busy, error, run } = useAsyncOperation()
  // The authentication choice isn't counted, so switching to the identity file without typing
  // anything doesn't count as unsaved input.
  useConfirmBeforeLeaving([label, target, portText, identityFile].some(Boolean), () =>
    typedSshMachine.forget(),
  )
  useEffect(() => {
    // Ignore a failure to load the suggestions, because the user can type any host.
    ignoreFailure(callHost('sshDiscoverHosts').then((hosts) => setAliases(hosts.map(({ alias }) => alias))))
  }, [])

  // The empty text is handled separately because Number('') is 0, which would be rejected as out
  // of range instead of meaning that no port was given. The field strips everything but digits, so
  // '22' gives 22, while '0' and '70000' make the port invalid.
  const port = portText === '' ? undefined : Number(portText)
  const isPortValid = port === undefined || (port >= 1 && port <= 65_535)
  const usesFile = authentication === 'identity'
  // Text that is only spaces counts as empty. The syntax of the target isn't checked here but in
  // requireSshTarget, once the user connects.
  const canConnect = !busy && target.trim() !== '' && isPortValid && (!usesFile || identityFile.trim() !== '')

  function connect(): void {
    // Pressing Enter in a field calls this directly, past the disabled button, so the check is
    // needed here too. It also stops a second attempt while one is running.
    if (!canConnect) return
    run(async () => {
      // An empty label with the target ' user@box ' is stored as 'user@box'. An invalid target
      // throws before pairSshServer is called. The port is left out if none was typed, and so is a
      // path that was typed before switching back to the system default.
      await useRemoteServersStore.getState().pairSshServer({
        // Always a new id, because a failed attempt may have left its connection half open.
        id: crypto.randomUUID(),
        label: (label.trim() || target.trim()).slice(0, MAX_LABEL_LENGTH),
        target: requireSshTarget(target),
        ...(port !== undefined && { port }),
        ...(usesFile && { identityFile: identityFile.trim() }),
      })
      // Runs only after pairing succeeded, so a failed attempt keeps the text for another try.
      typedSshMachine.forget()
      onConnected()
    })
  }

  function cancel(): void {
    typedSshMachine.forget()
    onCancel()
  }

  async function browse(): Promise<void> {
    // Without a result or with an empty list, file is undefined and the current path stays. If
    // several files come back, only the first is used.
    const [file] = (await callHost('pickFiles', { title: t('Choose an identity file') })) ?? []
    if (file) change({ identityFile: file })
  }

  return (
    <div className="flex flex-col gap-2">
      <div className="grid grid-cols-[minmax(0,2fr)_minmax(0,3fr)_minmax(0,1fr)] gap-2">
        <TextField
          label={t('Name')}
          placeholder={t('Build machine')}
          maxLength={MAX_LABEL_LENGTH}
          value={label}
          onChange={(text) => change({ label: text })}
          onEnter={connect}
        />
        <TextField
          autoFocus
          label={t('Machine')}
          placeholder={t('user@machine or an alias')}
          list={ALIASES_ID}
          isCode
          value={target}
          onChange={(text) => change({ target: text })}
          onEnter={connect}
        />
        <datalist id={ALIASES_ID}>
          {aliases.map((alias) => (
            <option key={alias} value={alias}>
              {alias}
            </option>
          ))}
        </datalist>
        <TextField
          label={t('Port')}
          placeholder={t('22')}
          inputMode="numeric"
          value={portText}
          onChange={(text) => change({ portText: text.replace(/\D/g, '') })}
          onEnter={connect}
        />
      </div>
      {!isPortValid && <FormError text={t('The port must be between 1 and 65535.')} />}
      <div className="flex items-center gap-2">
        {AUTHENTICATION.map(({ id, label: name }) => (
          <Button
            key={id}
            size="sm"
            variant={authentication === id ? 'secondary' : 'ghost'}
            aria-pressed={authentication === id}
            onPress={() => change({ authentication: id })}
          >
            {t(name)}
          </Button>
        ))}
      </div>
      {usesFile && (
        <div className="flex items-end gap-1">
          <TextField
            label={t('Path of the identity file')}
            placeholder={t('Path of the identity file')}
            isCode
            value={identityFile}
            onChange={(text) => change({ identityFile: text })}
            onEnter={connect}
          />
          <IconButton label={t('Browse')} onPress={() => ignoreFailure(browse())}>
            <FolderOpen />
          </IconButton>
        </div>
      )}
      <p role="status" className="text-xs text-muted">
        {busy
          ? t('The first time, Quorvane installs itself on that machine. This can take a few minutes.')
          : t('Quorvane uses the SSH settings of this computer, aliases and jump hosts included.')}
      </p>
      <div className="flex gap-2">
        <Button isDisabled={!canConnect} isPending={busy} onPress={connect}>
          <Plug />
          {t(busy ? 'Connecting…' : 'Connect')}
        </Button>
        <Button variant="ghost" isDisabled={busy} onPress={cancel}>
          <X />
          {t('Cancel')}
        </Button>
      </div>
      <FormError text={error} />
    </div>
  )
}
