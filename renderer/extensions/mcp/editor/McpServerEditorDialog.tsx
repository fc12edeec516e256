/*
 * Edits one MCP server in a dialog, through form fields or as JSON text, and passes the resulting
 * configuration to `onSave`. The form draft and the JSON text are separate states, and switching
 * tabs converts one to the other. An edited JSON text takes priority until it has been read
 * successfully or the form is changed. `base` carries along the settings that the form can't show.
 * While something is edited, a copy for restoring the input is handed to `typedMcpServer` under
 * `formPlace`, and a newly mounted dialog starts from what it reads there.
 */
import { Input } from '@heroui/react/input'
import { Label } from '@heroui/react/label'
import { ChevronDown, ChevronRight } from 'lucide-react'
import { useMemo, useState } from 'react'
import { maskMcpSecrets } from '../../../contracts/records/extensions/mcpSecrets.ts'
import type { McpServerConfig } from '../../../contracts/records/extensions/mcpServer.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { TextArea } from '../../../frame/controls/TextArea.tsx'
import { t } from '../../../frame/text/t.ts'
import { useEdit } from '../../../frame/util/useEdit.ts'
import { projectSettingsScopeId } from '../../../settings/widgets/scopeIds.ts'
import { ProjectScopeLabel, SettingsScopePicker } from '../../../settings/widgets/SettingsScopePicker.tsx'
import { McpFormField } from './McpFormField.tsx'
import {
  blankMcpServerForm,
  type McpServerForm,
  type McpServerFormErrors,
  mcpServerFormToConfig,
  mcpServerToForm,
  validateMcpServerForm,
} from './serverForm.ts'
import { formatServerJson, readServerJson } from './serverJson.ts'
import {
  type EditedMcpServer,
  type TypedMcpServer,
  typedMcpServer,
  withoutSecrets,
} from './typedMcpServer.ts'
import { ENV_FORMAT, HEADER_FORMAT, validationText } from './validationTexts.ts'

type Props = {
  /**
   * Identifies where unfinished input is kept. The dialog reads from this place when it mounts and
   * hands its edits to the same place.
   */
  formPlace: string
  /** The server's settings when the editor opened. */
  opened: EditedMcpServer | undefined
  /** The server's current settings, which may have been changed elsewhere. Undefined for a new server. */
  server?: McpServerConfig | undefined
  /**
   * The servers in the selected list, whose names are taken. A new server can already be among them, if the
   * host has saved it but the answer was lost.
   */
  neighbours: readonly McpServerConfig[]
  /**
   * A scope id as made by `projectSettingsScopeId`. An id that matches none of the projects is
   * shown as "All projects".
   */
  destinationId: string
  projects: readonly Project[]
  onDestinationChange: (destinationId: string) => void
  /**
   * The dialog is locked while this promise is pending.
   */
  onSave: (server: McpServerConfig) => Promise<void>
  onCancel: () => void
}

type Mode = 'form' | 'json'

export function McpServerEditorDialog({ formPlace, opened, server, neighbours, onSave, ...props }: Props) {
  // Read once, on mounting. From then on the states below hold the input, and `useKept` is given
  // copies of them.
  const [typed] = useState(() => typedMcpServer.read(formPlace))
  // The kept id is reused, so a new server that the host has already saved under this id is still
  // found in `neighbours`. Holding the form in state keeps it the same object from render to
  // render.
  const [blank] = useState(() => ({ ...blankMcpServerForm(), ...(typed && { id: typed.form.id }) }))
  const stored = useMemo(() => (server ? mcpServerToForm(server) : blank), [server, blank])
  // Kept input becomes the draft again, with the stored form as the state it is compared with.
  const {
    draft: form,
    setDraft: setForm,
    isEdited,
  } = useEdit(stored, typed && { opened: stored, draft: typed.form })
  /**
   * The server as last read from the JSON editor. It also contains settings for which the form has no field.
   */
  const [readBase, setBase] = useState(typed?.base)
  // A server read from JSON goes before the stored one, since it may have other values for the
  // settings without a form field. For a new server, both can be undefined.
  const base = readBase ?? server
  const [mode, setMode] = useState<Mode>('form')
  // `isEdited` means that the text has changes which the form hasn't taken over yet.
  const [json, setJson] = useState({ text: formatServerJson(server), isEdited: false })
  const [jsonError, setJsonError] = useState<string>()
  // The form is validated on each render, but its errors stay hidden until the user tries to save.
  const [showsErrors, setShowsErrors] = useState(false)
  const [isSaving, setSaving] = useState(false)
  // Names are compared without regard to case, so 'Docs' clashes with 'docs'.
  const takenNames = new Set(neighbours.map(({ name }) => name.toLowerCase()))
  // The server's own name in the list, which mustn't count as a duplicate. It is looked up by id
  // and not taken from `server`, because a new server can already be listed. In a list without
  // this server it is undefined, and then an equal name does clash.
  const previousName = neighbours.find(({ id }) => id === form.id)?.name
  const { valid, errors } = validateMcpServerForm(form, takenNames, previousName)

  const isAnyEdited = isEdited || json.isEdited
  typedMcpServer.useKept(formPlace, isAnyEdited ? toKeep() : undefined)

  // Runs during rendering, so it calls `readServerJson` directly: `readJson` would set state. An
  // edited JSON text that can be read supplies both the form and the base. If it can't be read,
  // the form draft is used and the base stays undefined.
  function toKeep(): TypedMcpServer {
    const read = json.isEdited
      ? readServerJson(json.text, form.id, takenNames, previousName)
      : { server: readBase }
    const ofJson = 'server' in read ? read.server : undefined
    return {
      edited: opened && { ...opened, server: maskMcpSecrets(opened.server) },
      destinationId: props.destinationId,
      form: withoutSecrets(json.isEdited && ofJson ? mcpServerToForm(ofJson) : form, server),
      base: ofJson && maskMcpSecrets(ofJson),
    }
  }
  // Reads the JSON text and shows or clears its error. Returns undefined if the text is invalid,
  // which callers take as a signal to stop. An existing server passes its own id, so that its
  // identity doesn't depend on the draft.
  function readJson(): McpServerConfig | undefined {
    const read = readServerJson(json.text, server?.id ?? form.id, takenNames, previousName)
    setJsonError('error' in read ? read.error : undefined)
    return 'server' in read ? read.server : undefined
  }
  function switchTo(next: Mode): void {
    if (next === 'json') {
      // Don't replace a JSON text that the user has edited. It may be invalid, and they still have to correct
      // it.
      if (valid && !json.isEdited)
        setJson({ text: formatServerJson(mcpServerFormToConfig(form, base)), isEdited: false })
      // The text is read again on leaving this tab or saving, so an error from an earlier read
      // needn't stay.
      setJsonError(undefined)
    } else if (json.isEdited) {
      const read = readJson()
      if (read) {
        setForm(mcpServerToForm(read))
        // Without this, the next conversion of the form would take the settings it has no field
        // for from the former base, and lose those typed as JSON.
        setBase(read)
        setJson({ ...json, isEdited: false })
        setShowsErrors(false)
      }
    }
    // The tab changes even if the JSON text couldn't be read. The form then shows its former
    // draft, while the text stays marked as edited, so that `save` still reads it and returns to
    // it.
    setMode(next)
  }
  async function save(): Promise<void> {
    // An edited JSON text that hasn't been taken over counts even while the form is showing.
    // Otherwise saving would silently use the older draft.
    const isJson = mode === 'json' || json.isEdited
    const edited = isJson ? readJson() : valid ? mcpServerFormToConfig(form, base) : undefined
    if (!edited) {
      // If the JSON text is invalid, show it instead of the form, so that the user can correct it.
      if (isJson) setMode('json')
      else setShowsErrors(true)
      return
    }
    setSaving(true)
    await onSave(edited)
    setSaving(false)
  }

  return (
    <Modal
      isOpen
      size="lg"
      title={server ? t('Edit {name}', { name: server.name }) : t('Add an MCP server')}
      isLocked={isSaving}
      isEdited={isAnyEdited}
      onOpenChange={props.onCancel}
      footer={
        <>
          <Button variant="ghost" onPress={props.onCancel}>
            {t('Cancel')}
          </Button>
          <Button isPending={isSaving} onPress={save}>
            {server ? t('Save') : t('Add')}
          </Button>
        </>
      }
    >
      <div className="space-y-4">
        <div className="flex flex-wrap items-center justify-between gap-2">
          <DestinationPicker
            destinationId={props.destinationId}
            projects={props.projects}
            onChange={(destinationId) => {
              // The error may concern a name that is taken in the former list, and another
              // destination brings other neighbours.
              setJsonError(undefined)
              props.onDestinationChange(destinationId)
            }}
          />
          <SegmentedTabs
            ariaLabel={t('How to edit the server')}
            tabs={[
              { id: 'form', label: t('Form') },
              { id: 'json', label: t('JSON') },
            ]}
            active={mode}
            onChange={switchTo}
          />
        </div>
        {mode === 'form' ? (
          <ServerFields
            form={form}
            errors={showsErrors ? errors : {}}
            onChange={(changed) => {
              setForm(changed)
              // The form was changed last, so it now takes priority over the JSON text. The next
              // switch to JSON writes the text anew if the form is valid.
              setJson({ ...json, isEdited: false })
            }}
          />
        ) : (
          <McpFormField
            label={t('Server as JSON')}
            hint={t('In the format that other agents use')}
            error={jsonError}
            value={json.text}
            onChange={(text) => {
              // Marks the text as the newer version. Its error is hidden while typing and
              // determined again at the next read.
              setJson({ text, isEdited: true })
              setJsonError(undefined)
            }}
          >
            <TextArea fullWidth rows={14} className="font-mono text-xs" />
          </McpFormField>
        )}
      </div>
    </Modal>
  )
}

function DestinationPicker({
  destinationId,
  projects,
  onChange,
}: {
  destinationId: string
  projects: readonly Project[]
  onChange: (destinationId: string) => void
}) {
  // Undefined for the scope of all projects, which then gets the general label on the button.
  const project = projects.find(({ id }) => projectSettingsScopeId(id) === destinationId)
  return (
    <div className="flex min-w-0 items-center gap-2 text-sm">
      <span className="shrink-0 text-muted">{t('For')}</span>
      <SettingsScopePicker
        projects={projects}
        value={destinationId}
        onChange={onChange}
        globalLabel={t('All projects')}
        ariaLabel={t('Which projects get the server')}
        placement="bottom start"
        trigger={
          <Button variant="secondary" className="min-w-0">
            {project ? <ProjectScopeLabel project={project} /> : t('All projects')}
            <ChevronDown aria-hidden className="text-muted" />
          </Button>
        }
      />
    </div>
  )
}

type FieldsProps = {
  form: McpServerForm
  errors: McpServerFormErrors
  /**
   * Receives a complete form with one field replaced. Values of the other connection type stay in
   * it, so changing the type and back loses nothing.
   */
  onChange: (form: McpServerForm) => void
}

function ServerFields({ form, errors, onChange }: FieldsProps) {
  // Starts open if a line ends in '=', as with a variable that has no value yet: 'A=1' stays
  // closed, but 'A=1' followed by a line 'TOKEN=' opens. The `m` flag makes `$` match at the end
  // of each line.
  const [isOpen, setOpen] = useState(() => /=$/m.test(form.envText))
  // An error opens the section regardless of the user's choice, since it would otherwise be hidden
  // along with the field.
  const isEnvOpen = isOpen || errors.envText !== undefined
  const Chevron = isEnvOpen ? ChevronDown : ChevronRight
  // Supplies the value, the change handler and the translated error for one text field, to be
  // spread into `McpFormField`. The connection type isn't among the names, because a `Select` sets
  // it.
  const field = (
    name: 'name' | 'timeoutMs' | 'command' | 'argsText' | 'envText' | 'url' | 'headersText' | 'description',
  ) => ({
    value: form[name],
    onChange: (text: string) => onChange({ ...form, [name]: text }),
    error: validationText(errors[name]),
  })
  return (
    <>
      <div className="flex flex-wrap items-start gap-3 *:min-w-28 *:flex-1">
        {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog has just opened */}
        <McpFormField autoFocus label={t('Name')} {...field('name')}>
          <Input placeholder="notes" autoCapitalize="off" />
        </McpFormField>
        <div className="flex min-w-44! flex-col gap-1">
          <Label>{t('Connection')}</Label>
          <Select
            fullWidth
            aria-label={t('Connection')}
            options={[
              { id: 'stdio', label: t('Program (stdio)') },
              { id: 'http', label: 'HTTP' },
              { id: 'sse', label: 'SSE' },
            ]}
            value={form.transportType}
            onChange={(type) => onChange({ ...form, transportType: type as McpServerForm['transportType'] })}
          />
        </div>
        <McpFormField label={t('Time limit (ms)')} {...field('timeoutMs')}>
          <Input inputMode="numeric" />
        </McpFormField>
      </div>
      {form.transportType === 'stdio' ? (
        <>
          <McpFormField label={t('Command')} {...field('command')}>
            <Input placeholder="npx" autoCapitalize="off" className="font-mono" />
          </McpFormField>
          <McpFormField
            label={t('Arguments')}
            hint={t('Put arguments with spaces in double quotes')}
            {...field('argsText')}
          >
            <TextArea
              autoSize
              fullWidth
              rows={1}
              maxRows={6}
              placeholder="-y @example/notes-server"
              autoCapitalize="off"
              className="font-mono"
            />
          </McpFormField>
          <div className="space-y-2">
            <button
              type="button"
              aria-expanded={isEnvOpen}
              className="flex items-center gap-1 rounded-sm text-sm font-medium ring-focus outline-none focus-visible:ring-2"
              onClick={() => setOpen(!isEnvOpen)}
            >
              <Chevron aria-hidden className="size-4 text-muted" />
              {t('Environment variables')}
            </button>
            {isEnvOpen && (
              <McpFormField label={t('Variables')} hint={t(ENV_FORMAT)} {...field('envText')}>
                <TextArea fullWidth rows={3} autoCapitalize="off" className="font-mono" />
              </McpFormField>
            )}
          </div>
        </>
      ) : (
        <>
          <McpFormField label={t('Address')} {...field('url')}>
            <Input
              inputMode="url"
              placeholder="https://example.com/mcp"
              autoCapitalize="off"
              className="font-mono"
            />
          </McpFormField>
          <McpFormField label={t('Headers')} hint={t(HEADER_FORMAT)} {...field('headersText')}>
            <TextArea fullWidth rows={3} autoCapitalize="off" className="font-mono" />
          </McpFormField>
        </>
      )}
      <McpFormField
        label={t('Description')}
        hint={t("Only for you: agents don't see it")}
        {...field('description')}
      >
        <Input placeholder={t('What this server is for')} />
      </McpFormField>
    </>
  )
}
