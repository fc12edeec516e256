/*
 * Lists a host's SSH machines and owns the form for adding one and the dialogs for changing one.
 * Each operation goes through finish, which remembers where it was started, runs the work and
 * closes that place on success. A user may close a form or dialog while its operation is still
 * running, so the error is shown in the place itself while it is open and below the list
 * afterwards. All operations of the section share one busy flag and one error.
 */
import { Plus } from 'lucide-react'
import { useState } from 'react'
import type { ManagedEnvironment } from '../../../contracts/records/hosts/managedEnvironment.ts'
import type { Scope } from '../../../contracts/wire/scopes.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { ConfirmDialog } from '../../../frame/controls/ConfirmDialog.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { PixelLoader } from '../../../frame/controls/PixelLoader.tsx'
import { MobileSheet } from '../../../frame/controls/sheet/MobileSheet.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { t } from '../../../frame/text/t.ts'
import { bringIntoScrollArea } from '../../../frame/util/bringIntoScrollArea.ts'
import { useAsyncOperation } from '../../../frame/util/useAsyncOperation.ts'
import type { EnvironmentParentRef } from '../../../runtime/managed/authority.ts'
import { SETTINGS_HEADING_CLASS } from '../../../frame/controls/SettingsForm.tsx'
import type { EnvironmentAsk } from './environmentActions.tsx'
import { ManagedEnvironmentForm } from './ManagedEnvironmentForm.tsx'
import { ManagedEnvironmentRow } from './ManagedEnvironmentRow.tsx'
import { typedEnvironment } from './typedMachines.ts'
import {
  EMPTY_ENVIRONMENT_FORM,
  type EnvironmentController,
  useManagedEnvironments,
} from './useManagedEnvironments.ts'

type Props = { parent: EnvironmentParentRef; parentScopes: readonly Scope[]; compact?: boolean }
/**
 * Compared by object identity. Each request from a row creates a new object, so reopening the same
 * dialog for the same machine counts as a different place.
 */
type Asked = { what: EnvironmentAsk; environment: ManagedEnvironment }
/** Where an operation was started: in the form for a new machine, or in a dialog about an existing one. */
type Place = 'add' | Asked

/** Lists the machines that a host connects to over SSH. Each of them runs its own host. */
export function ManagedEnvironmentsSection({ parent, parentScopes, compact = false }: Props) {
  const controller = useManagedEnvironments(parent, parentScopes)
  const { busy, error, run } = useAsyncOperation()
  // The serialized parent keeps unsaved input for one host apart from that for another.
  const newPlace = JSON.stringify(parent)
  // Opens the form again on mounting if input for a new machine was kept, so the user finds it
  // where they left it.
  const [isAdding, setAdding] = useState(() => typedEnvironment.read(newPlace) !== undefined)
  const [asked, setAsked] = useState<Asked>()
  const [startedIn, setStartedIn] = useState<Place>()
  // Stays below the hooks, because React needs them called in the same order on every render.
  if (!controller.canRead) return null

  const { environments, status } = controller
  // True when the place that started the last operation is no longer open. If the user starts a
  // deletion, closes the dialog and the deletion then fails, startedIn still holds that dialog
  // while asked is undefined, so the error appears below the list.
  const wasLeft = startedIn !== undefined && (startedIn === 'add' ? !isAdding : startedIn !== asked)
  // The environment's id is added to the parent's key, so edits of one machine don't show up in
  // the form of another or in the form for a new one.
  const formPlaceOf = (place: Place) =>
    place === 'add' ? newPlace : `${newPlace} ${place.environment.environmentId}`
  // Forgets the kept input along with closing, which is the duty that ManagedEnvironmentForm puts
  // on its parent.
  function close(place: Place): void {
    typedEnvironment.forget(formPlaceOf(place))
    if (place === 'add') setAdding(false)
    // Close only this operation's dialog, because the user may have opened another one while it was running.
    else setAsked((now) => (now === place ? undefined : now))
  }
  /**
   * Runs an operation, then closes its form or dialog. After a failure it stays open, so that the user can
   * retry.
   */
  function finish(place: Place, work: () => Promise<unknown>): void {
    // Set before the work starts, so that an error from it can be matched to this place.
    setStartedIn(place)
    // If the work rejects, close is skipped, and the form or dialog keeps the user's input.
    run(async () => {
      await work()
      close(place)
    })
  }
  // Used when the user dismisses a form or dialog. During an operation this doesn't stop the work:
  // startedIn is kept, so that a later failure can still be reported below the list.
  function cancel(place: Place): void {
    close(place)
    // The form has already shown its error. Forget where the operation was started, or the list would show
    // the error again.
    if (!busy && place === startedIn) setStartedIn(undefined)
  }
  // Built once and placed either in a panel below the list or in a sheet, depending on compact, so
  // both variants behave the same.
  const addForm = (
    <ManagedEnvironmentForm
      formPlace={newPlace}
      initial={EMPTY_ENVIRONMENT_FORM}
      submitLabel={t('Create')}
      isBusy={busy}
      error={startedIn === 'add' ? error : undefined}
      onSubmit={(form) => finish('add', () => controller.create(form))}
      onCancel={() => cancel('add')}
    />
  )
  // The loading and empty texts appear only without any environments, so a reload doesn't hide
  // machines that are already listed. The controller's own error and the error of a closed
  // operation have separate lines, because both can be present at once.
  return (
    <section aria-label={t('Environments')} className="flex flex-col gap-2">
      <div className="flex items-end justify-between gap-2">
        <div>
          <h3 className={SETTINGS_HEADING_CLASS}>{t('Environments')}</h3>
          <p className="text-sm text-muted">{t('Machines that this host connects to.')}</p>
        </div>
        {controller.canManage && (
          <Button size="sm" variant="secondary" isDisabled={busy} onPress={() => setAdding(true)}>
            <Plus />
            {t('Add environment')}
          </Button>
        )}
      </div>
      {environments.length === 0 && status === 'loading' && (
        <p role="status" className="flex items-center gap-2 text-sm text-muted">
          <PixelLoader size="sm" />
          {t('Loading environments…')}
        </p>
      )}
      {environments.length === 0 && status === 'ready' && (
        <p className="text-sm text-muted">{t('No environments yet')}</p>
      )}
      <div className="flex flex-col">
        {environments.map((environment) => (
          <ManagedEnvironmentRow
            key={environment.environmentId}
            environment={environment}
            controller={controller}
            compact={compact}
            onAsk={(what) => setAsked({ what, environment })}
          />
        ))}
      </div>
      <FormError text={status === 'error' ? controller.error : undefined} />
      <FormError text={wasLeft ? error : undefined} />
      {isAdding && !compact && (
        // The form opens below the list of machines and may be out of view, so scroll it into view.
        <div ref={bringIntoScrollArea} className="rounded-panel border border-border p-3">
          {addForm}
        </div>
      )}
      {isAdding && compact && (
        <MobileSheet label={t('Add environment')} onClose={() => cancel('add')}>
          <div className="m-sheet-head">{t('Add environment')}</div>
          <div className="px-4 pb-4">{addForm}</div>
        </MobileSheet>
      )}
      {asked && (
        <AskedDialog
          asked={asked}
          formPlace={formPlaceOf(asked)}
          isBusy={busy}
          error={startedIn === asked ? error : undefined}
          controller={controller}
          run={(work) => finish(asked, work)}
          onClose={() => cancel(asked)}
        />
      )}
    </section>
  )
}

type AskedProps = {
  asked: Asked
  formPlace: string
  isBusy: boolean
  error: string | null | undefined
  controller: EnvironmentController
  /**
   * Bound to the dialog that is open, so the work passed in closes that dialog and no other when
   * it succeeds.
   */
  run: (work: () => Promise<unknown>) => void
  onClose: () => void
}

/**
 * Chooses the dialog for the requested action. Each one passes its work to run and doesn't close
 * itself on success, because the parent does that after the work has finished.
 */
function AskedDialog({ asked, formPlace, isBusy, error, controller, run, onClose }: AskedProps) {
  const { what, environment } = asked
  const { environmentId: id, label, target, port, credentialRef } = environment
  // Used just by the adopt dialog. Unlike the edit form's input it isn't kept anywhere, so closing
  // the dialog loses it.
  const [legacyId, setLegacyId] = useState('')
  switch (what) {
    case 'delete':
    // Deleting and upgrading share one confirmation, since they differ only in their texts and in
    // the controller method.
    case 'upgrade': {
      const isDelete = what === 'delete'
      return (
        <ConfirmDialog
          isOpen
          title={t(isDelete ? 'Delete environment?' : 'Upgrade the helper?')}
          body={
            <>
              {isDelete
                ? t('Its threads stay on that machine, but this host will no longer connect to it.')
                : t('Agents running in this environment will be stopped during the upgrade.')}
              <FormError text={error} />
            </>
          }
          confirmLabel={t(isDelete ? 'Delete' : 'Upgrade')}
          isPending={isBusy}
          // Closing doesn't cancel the operation on the host, so the button must not say "Cancel".
          {...(isBusy && { cancelLabel: t('Close') })}
          onConfirm={() => run(() => (isDelete ? controller.remove(id) : controller.upgrade(id)))}
          onClose={onClose}
        />
      )
    }
    case 'edit':
      // The form works with text, so a port of 22 becomes '22', and a missing port or credential
      // becomes ''. These initial values also decide whether the form counts as edited. The id is
      // shown so that it can be copied.
      return (
        <Modal isOpen title={t('Edit environment')} onOpenChange={onClose}>
          <div className="flex flex-col gap-3">
            <code className="font-mono text-xs text-muted select-text">{id}</code>
            <p className="text-sm text-muted">{t('Changes take effect with the next connection.')}</p>
            <ManagedEnvironmentForm
              formPlace={formPlace}
              initial={{ label, target, port: port ? String(port) : '', credentialRef: credentialRef ?? '' }}
              submitLabel={t('Save')}
              isBusy={isBusy}
              error={error}
              onSubmit={(form) => run(() => controller.update(id, form))}
              onCancel={onClose}
            />
          </div>
        </Modal>
      )
    case 'adopt':
      // The id is trimmed both for the test and for the call, so pasted spaces around it do no
      // harm, and spaces alone keep the button disabled.
      return (
        <Modal
          isOpen
          size="sm"
          title={t('Adopt an earlier connection')}
          onOpenChange={onClose}
          footer={
            <>
              <Button variant="ghost" isDisabled={isBusy} onPress={onClose}>
                {t('Cancel')}
              </Button>
              <Button
                isPending={isBusy}
                isDisabled={isBusy || legacyId.trim() === ''}
                onPress={() => run(() => controller.adoptLegacy(id, legacyId.trim()))}
              >
                {t('Adopt')}
              </Button>
            </>
          }
        >
          <div className="flex flex-col gap-3">
            <p>{t('Takes over the projects and threads of a connection made by an earlier version.')}</p>
            <TextField
              autoFocus
              label={t('ID of the earlier connection')}
              placeholder={t('ID of the earlier connection')}
              value={legacyId}
              onChange={setLegacyId}
            />
            <FormError text={error} />
          </div>
        </Modal>
      )
    default:
      // Makes the type check fail if EnvironmentAsk gains a value that has no case here.
      return what satisfies never
  }
}
