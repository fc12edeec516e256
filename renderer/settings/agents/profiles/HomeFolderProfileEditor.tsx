/*
 * Shows a form for a profile's name and home folder, and stores only what changed. Both fields
 * show the host's values until the user types; typed text then takes precedence and is read back
 * when the editor mounts again. Saving first asks for confirmation if the profile's threads would
 * lose their folder, then calls `saveProfile`, and finally drops the typed text so that the host's
 * values show again.
 */
import { useState } from 'react'
import * as z from 'zod'
import { lazy, text } from '../../../contracts/kit.ts'
import { type AgentProfile, agentProfileKind } from '../../../contracts/records/agents/agentProfile.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { t } from '../../../frame/text/t.ts'
import { remoteOwnerOf } from '../../../runtime/values/remoteIds.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { createTypedForm } from '../../../state/persistence/createTypedForm.ts'
import { useAgentHostAdapter } from '../host/agentHostContext.tsx'
import {
  FIELD_PAIR_CLASS,
  MONO_FIELD_CLASS,
  PanelForm,
  PanelSection,
  Warning,
} from '../shared/panelParts.tsx'
import { usePendingAction } from '../shared/usePendingAction.ts'
import { SaveButton, saveProfile } from './ProfileGate.tsx'
import { profileName } from './profileNames.ts'

type Props = {
  instance: AgentProfile
  description: string
  /** Undefined if the host manages the folder. */
  homeDir: string | undefined
  /** Whether the stored configuration can't be read. `homeDir` is only a suggestion then. */
  isInvalid?: boolean
}

/** Unsaved input, keyed by machine and profile. */
const typedFields = createTypedForm(
  'home-folder-profile',
  lazy(() => z.object({ name: text, folder: text }).partial()),
)

/** Edits a profile's name, and the folder in which its agent keeps the sign-in and sessions. */
export function HomeFolderProfileEditor({ instance, description, homeDir, isInvalid = false }: Props) {
  const host = useAgentHostAdapter()
  // The key under which the user's unsaved input is kept. All other fields show the host's values, because
  // another window may change the profile.
  const formPlace = `${host.connectionKey ?? ''} ${instance.id}`
  // Read once, when the editor mounts. An editor that stayed mounted for another profile would
  // keep the former text, which the key in `ProfileGate` prevents for the editors that it renders.
  const [typed] = useState(() => typedFields.read(formPlace))
  const [typedName, setName] = useState(typed?.name)
  const [typedFolder, setFolder] = useState(typed?.folder)
  // `??` instead of `||` lets the user empty the field: a typed `''` stays `''`, and only
  // undefined falls back to the host's name.
  const name = typedName ?? profileName(instance)
  const folder = typedFolder ?? homeDir ?? ''
  const [saving, run] = usePendingAction()
  const kind = agentProfileKind(instance)
  // The kind alone isn't enough, because another machine can have a profile of the same kind. For
  // a thread without a remote owner, the left side is undefined, so it matches a host whose
  // `connectionKey` is undefined.
  const hasThreads = useAppStore(({ threads }) =>
    threads.some(
      (thread) => thread.agentKind === kind && remoteOwnerOf(thread)?.desktopId === host.connectionKey,
    ),
  )
  const isManaged = homeDir === undefined
  // Compares trimmed text, so a space typed after the stored folder isn't a move.
  const isMoved = !isManaged && folder.trim() !== homeDir
  const isRenamed = name.trim() !== profileName(instance)
  const isEdited = isMoved || isRenamed
  // Text that equals the host's values isn't unsaved input, so undefined is passed for it.
  typedFields.useKept(formPlace, isEdited ? { name: typedName, folder: typedFolder } : undefined)
  // A configuration that can't be read may be saved without an edit, because that is how the user
  // accepts the suggested folder. Otherwise something must differ, and neither the name nor an
  // editable folder may be blank.
  const canSave =
    host.isOnline && name.trim() !== '' && (isManaged || folder.trim() !== '') && (isInvalid || isEdited)
  // With an unreadable configuration, `homeDir` is only a suggestion, so differing from it doesn't
  // mean that a folder known to hold the threads' sessions is left.
  const needsConfirmation = isMoved && hasThreads && !isInvalid
  const warning = t(
    "This profile has threads. Its sign-in and their sessions stay in the old folder, where the agent won't find them.",
  )

  async function save() {
    const question = {
      status: 'warning',
      title: t('Change the home folder?'),
      body: warning,
      confirmLabel: t('Change folder'),
      confirmVariant: 'primary',
    } as const
    // The form calls `save` directly, so `canSave` is checked here as well as on the button. The
    // question is asked only if the earlier conditions require it.
    if (!canSave || (needsConfirmation && !(await askToConfirm(question)))) return
    // Spreading `false` adds nothing, so unchanged fields are left out. Renaming "Work" to "Home"
    // sends just `{ displayName: 'Home' }` and leaves the stored folder alone.
    const changes = {
      ...(isRenamed && { displayName: name.trim() }),
      ...((isMoved || isInvalid) && { config: { homeDir: folder.trim() } }),
    }
    // If the save doesn't succeed, the typed text stays in the fields for another attempt.
    if (!(await run('save', () => saveProfile(host, instance, changes)))) return
    // Show the host's values again, except for what the user has typed since pressing Save.
    setName((typed) => (typed === typedName ? undefined : typed))
    // `typedFolder` is the value from when `save` was called, whereas the parameter is the current
    // one. If "/a" was saved and the field has become "/ab" meanwhile, "/ab" stays.
    setFolder((typed) => (typed === typedFolder ? undefined : typed))
  }

  return (
    <PanelForm isEdited={isEdited} onDiscard={() => typedFields.forget(formPlace)} onSubmit={save}>
      <PanelSection
        title={t('Profile')}
        description={description}
        actions={<SaveButton isDisabled={!canSave} isPending={saving !== undefined} />}
      >
        {isInvalid && <Warning>{t("This profile's settings can't be read. Saving replaces them.")}</Warning>}
        <div className={FIELD_PAIR_CLASS}>
          <TextField label={t('Name')} value={name} onChange={setName} />
          {isManaged ? (
            <TextField isDisabled isReadOnly label={t('Home folder')} value={t('Managed by Quorvane')} />
          ) : (
            <TextField
              label={t('Home folder')}
              className={MONO_FIELD_CLASS}
              value={folder}
              onChange={setFolder}
            />
          )}
        </div>
        {needsConfirmation && <Warning>{warning}</Warning>}
      </PanelSection>
    </PanelForm>
  )
}
