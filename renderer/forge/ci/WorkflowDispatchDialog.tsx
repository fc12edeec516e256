/*
 * Renders the form that starts a workflow and keeps what is typed into it. The form is built from
 * the workflow's definition and is built again once that definition differs in content. Typed
 * values are laid over the defaults if they belong to the same workflow and branch. Edits go
 * through `change` into the state, and each render hands the edited values to `typedDispatch`. A
 * run converts them with `readDispatchInputs` and closes the dialog only if nothing is missing and
 * `onRun` resolves to true.
 */
import { Checkbox } from '@heroui/react/checkbox'
import { ChevronDown, GitBranch, Play } from 'lucide-react'
import { type ReactElement, type ReactNode, useState } from 'react'
import { BranchPicker } from '../../composer/branches/BranchPicker.tsx'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { ActionsWorkflow, ActionsWorkflowDefinition } from '../../contracts/records/git/actionsRun.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { Select } from '../../frame/controls/select/Select.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { msg, t } from '../../frame/text/t.ts'
import { typedDispatch } from './typedDispatch.ts'
import { defaultInputValues, type DispatchValues, readDispatchInputs } from './dispatchInputs.ts'

type Input = ActionsWorkflowDefinition['inputs'][number]

type Props = {
  workflow: ActionsWorkflow
  definition: ActionsWorkflowDefinition | undefined
  /**
   * Also the key under which typed inputs are read and kept, so projects don't share them.
   */
  projectId: string
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  isDefinitionLoading: boolean
  /** Why the workflow can't be started on the selected branch. Another branch may work. */
  failure: { ref: string; error: string } | undefined
  isPending: boolean
  /** The button that opens the dialog. Null if the page opens it in another way. */
  trigger?: ReactElement | null
  /**
   * The dialog holds no branch of its own. After this call, it goes on showing the branch of
   * `definition` or `failure` until the parent passes new ones.
   */
  onRefChange: (ref: string) => void
  /** Return false to keep the dialog open with everything that was typed. */
  onRun: (ref: string, inputs: Record<string, string>) => Promise<boolean>
}

type Form = {
  /**
   * The definition from which `values` was built. Comparing it with the current one shows whether
   * the form is out of date.
   */
  definition: ActionsWorkflowDefinition | undefined
  values: DispatchValues
  /**
   * Names of the required inputs that were blank at the last attempt to run. Editing an input
   * removes its name, so its mark disappears without another attempt.
   */
  missing: readonly string[]
}

/**
 * Starts with the defaults, so that an input without a typed value still gets one. Typed values
 * count only for the same ref: if the definition is for `main` and the values were typed for
 * `dev`, the form has just the defaults. Without a definition there are no values at all.
 */
const startForm = (
  definition: ActionsWorkflowDefinition | undefined,
  typed?: { ref: string; values: DispatchValues },
): Form => ({
  definition,
  values: definition
    ? { ...defaultInputValues(definition), ...(typed?.ref === definition.ref && typed.values) }
    : {},
  missing: [],
})

/** Starts a workflow manually, with a branch and inputs. */
export function WorkflowDispatchDialog(props: Props) {
  const { workflow, definition, isOpen, onOpenChange, isPending, failure } = props
  // This also decides who opens the dialog: the default trigger calls `onOpenChange(true)` itself
  // on mobile, and has no press handler of its own otherwise.
  const { mobile } = useResponsiveMenuMode()
  // A project has one stored entry for all its workflows, so check that it belongs to this one.
  // `startForm` then checks the branch.
  function start(): Form {
    const typed = typedDispatch.read(props.projectId)
    return startForm(definition, typed?.workflowId === workflow.id ? typed : undefined)
  }
  // React calls `start` only for the first render. Later definitions are noticed by the comparison
  // below, which doesn't need an effect or a second render.
  const [kept, setKept] = useState(start)
  // A workflow can have different inputs on each branch, so start a new form after a change of the branch.
  // Keep the form if a reload returns the same inputs.
  const form = isSameData(kept.definition, definition) ? kept : start()
  // Values that equal the defaults don't count as edited, so typing a default back in also drops
  // the stored entry. A closed dialog doesn't count as edited either, but then `isStillToCome` is
  // true and the stored entry is kept.
  const isEdited = definition && isOpen && !isSameData(form.values, defaultInputValues(definition))
  const stored = typedDispatch.read(props.projectId)
  // The stored inputs may be for another workflow or branch than the one shown, for instance while the page
  // restores its selection after a reload. Keep them until their form is shown.
  const isStillToCome = !isOpen || stored?.workflowId !== workflow.id || stored.ref !== definition?.ref
  // Store the typed inputs, so that they survive a reload. Remove them once they were sent, or the page would
  // offer to run the same workflow again.
  typedDispatch.useKept(
    props.projectId,
    isEdited && !isPending
      ? { workflowId: workflow.id, ref: definition.ref, values: form.values }
      : isStillToCome
        ? stored
        : undefined,
  )
  // Builds on `form` instead of `kept`, because `form` may have just been started and not be in
  // the state yet. The first edit then saves it together with its new definition.
  const change = (part: Partial<Form>) => setKept({ ...form, ...part })
  // A definition can still be present while another read is running. The fields are hidden and the
  // run button is disabled during that time.
  const isReady = definition !== undefined && !props.isDefinitionLoading
  const title = t('Run {workflowName}', { workflowName: workflow.name })
  const explanation = t("Choose a branch and fill in the workflow's inputs.")

  // Sends the ref of the definition, so that the inputs belong to the branch they were read from.
  // `missing` is saved before it is checked: an empty list clears old marks, and a filled one
  // marks the fields and ends the attempt. If `onRun` resolves to false, the dialog stays open.
  async function run(): Promise<void> {
    if (!definition) return
    const { inputs, missing } = readDispatchInputs(definition, form.values)
    change({ missing })
    if (missing.length === 0 && (await props.onRun(definition.ref, inputs))) onOpenChange(false)
  }

  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={onOpenChange}
      label={title}
      placement="bottom end"
      holdsMenus
      contentClassName="w-[min(420px,100vw-2rem)]"
      dialogClassName="flex flex-col p-0"
      sheetClassName="max-h-[min(720px,85dvh-var(--m-sheet-lift))]"
      trigger={
        props.trigger === undefined ? (
          <Button onPress={mobile ? () => onOpenChange(true) : undefined}>
            <Play /> {t('Run workflow')}
          </Button>
        ) : (
          props.trigger
        )
      }
    >
      {!mobile && (
        <header className="border-b border-border px-4 py-3">
          <h2 className="text-sm font-semibold wrap-anywhere">{title}</h2>
          <p className="text-xs text-muted">{explanation}</p>
        </header>
      )}
      <div className={`flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto p-4 ${mobile ? '' : 'max-h-130'}`}>
        {mobile && <p className="text-sm text-muted">{explanation}</p>}
        {isReady ? (
          <>
            <RefField {...props} defaultBranch={definition.defaultBranch} value={definition.ref} />
            {definition.inputs.map((input) => (
              <InputField
                key={input.name}
                input={input}
                value={form.values[input.name]}
                isMissing={form.missing.includes(input.name)}
                onChange={(value) =>
                  change({
                    values: { ...form.values, [input.name]: value },
                    missing: form.missing.filter((name) => name !== input.name),
                  })
                }
              />
            ))}
            <FormError text={form.missing.length > 0 ? t('Fill in all required fields.') : undefined} />
          </>
        ) : failure ? (
          <>
            <RefField {...props} defaultBranch={failure.ref} value={failure.ref} />
            <FormError text={failure.error} />
          </>
        ) : (
          <p role="status" className="flex items-center gap-2 py-4 text-sm text-muted">
            <PixelLoader /> {t("Loading the workflow's inputs…")}
          </p>
        )}
      </div>
      <footer className="flex flex-wrap justify-end gap-2 border-t border-border px-4 py-3">
        {!mobile && (
          <Button variant="ghost" isDisabled={isPending} onPress={() => onOpenChange(false)}>
            {t('Cancel')}
          </Button>
        )}
        <Button
          fullWidth={mobile}
          isDisabled={!isReady || isPending}
          isPending={isPending}
          onPress={() => void run()}
        >
          <Play /> {t(msg('Run', 'start a workflow'))}
        </Button>
      </footer>
    </ResponsiveMenuSurface>
  )
}

/**
 * After a failure, the dialog passes the failed ref for both `defaultBranch` and `value`, so that
 * the user can still choose another branch.
 */
type RefFieldProps = Pick<Props, 'projectId' | 'onRefChange'> & { defaultBranch: string; value: string }

/**
 * Passes only the name of the picked branch on. The button keeps showing `value` until the parent
 * changes it.
 */
function RefField({ defaultBranch, projectId, value, onRefChange }: RefFieldProps) {
  const label = t('Branch')
  return (
    <Field label={label}>
      <BranchPicker
        selectionOnly
        hideWorktreeToggle
        projectId={projectId}
        currentBranch={defaultBranch}
        value={value}
        popoverPlacement="bottom start"
        onSelect={({ branch }) => onRefChange(branch)}
        trigger={
          <Button variant="secondary" fullWidth aria-label={`${label}: ${value}`} className="justify-start">
            <GitBranch />
            <span className="min-w-0 flex-1 truncate text-start">{value}</span>
            <ChevronDown className="text-muted" />
          </Button>
        }
      />
    </Field>
  )
}

type InputFieldProps = {
  input: Input
  /**
   * Undefined if the form has no entry for this input. It is then shown as an unchecked box or a
   * blank field.
   */
  value: string | boolean | undefined
  isMissing: boolean
  onChange: (value: string | boolean) => void
}

/**
 * Chooses the control by the input's type. A choice without options becomes a text field, because
 * a select would have nothing to offer. Types that aren't handled here become text fields, too.
 */
function InputField({ input, value, isMissing, onChange }: InputFieldProps) {
  const { name, type, description, options, required } = input
  // Uses `||`, because an input without a description can have an empty string there. If there is
  // a description, the name is shown below the control instead.
  const label = description || name
  // The select and the text field need a string, so a boolean or absent value becomes blank.
  const text = typeof value === 'string' ? value : ''
  return (
    <div className="flex flex-col gap-1">
      {type === 'boolean' ? (
        <Checkbox isSelected={value === true} onChange={onChange}>
          <Checkbox.Content className="text-sm">
            <Checkbox.Control>
              <Checkbox.Indicator />
            </Checkbox.Control>
            {label}
          </Checkbox.Content>
        </Checkbox>
      ) : type === 'choice' && options.length > 0 ? (
        <Select
          label={label}
          options={options.map((option) => ({ id: option, label: option }))}
          value={text}
          onChange={onChange}
        />
      ) : (
        <TextField
          label={label}
          type={type === 'number' ? 'number' : 'text'}
          isRequired={required}
          isInvalid={isMissing}
          value={text}
          onChange={onChange}
        />
      )}
      {description && <code className="font-mono text-xs text-muted">{name}</code>}
    </div>
  )
}

/**
 * The label is a plain span that isn't tied to a control. That is why the button in `RefField`
 * repeats it in its `aria-label`.
 */
const Field = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex flex-col gap-1">
    <span className="text-sm font-medium">{label}</span>
    {children}
  </div>
)
