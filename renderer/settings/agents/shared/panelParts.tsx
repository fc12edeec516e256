/*
 * Provides the building blocks of the agent panels: sections, hints, value lists, inputs, forms
 * and setting rows. Most of them just lay out what they are given, and the values stay with the
 * caller. The exceptions hold short-lived state: whether a section is open, whether a form is
 * being submitted, and the text typed into a number field before it is committed. Forms also take
 * part in the confirmation that protects unsaved input when the user leaves.
 */
import { Input } from '@heroui/react/input'
import { ChevronRight, RotateCcw, TriangleAlert } from 'lucide-react'
import { type ComponentProps, type ReactNode, useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { useConfirmBeforeLeaving } from '../../../frame/controls/leavePage.ts'
import { Select } from '../../../frame/controls/select/Select.tsx'
import type { SelectProps } from '../../../frame/controls/select/selectOption.ts'
import { t } from '../../../frame/text/t.ts'
import { SettingsRow } from '../../../frame/controls/SettingsForm.tsx'

type SectionProps = { title: ReactNode; description?: ReactNode; actions?: ReactNode; children?: ReactNode }

export function PanelSection({ title, description, actions, children }: SectionProps) {
  return (
    <section className="space-y-3">
      <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
        <div className="min-w-0 flex-1 basis-28">
          <h2 className="text-sm font-medium">{title}</h2>
          {description && <p className="text-xs text-muted">{description}</p>}
        </div>
        {actions && <div className="flex shrink-0 items-center gap-1">{actions}</div>}
      </div>
      {children}
    </section>
  )
}

/** A section that is collapsed at first. */
export function CollapsibleSection({ title, description, actions, children }: SectionProps) {
  // The children are rendered only while the section is open, so collapsing it unmounts them and
  // drops their component state. The actions stay outside the toggle button, because a button must
  // not contain other interactive controls.
  const [isOpen, setOpen] = useState(false)
  return (
    <section className="space-y-4">
      <div className="flex items-center justify-between gap-4">
        <h2 className="min-w-0 flex-1">
          <button
            type="button"
            aria-expanded={isOpen}
            className="w-full rounded-md text-start outline-offset-2 outline-focus focus-visible:outline-2"
            onClick={() => setOpen(!isOpen)}
          >
            <span className="flex items-center gap-1 text-sm font-medium">
              {title}
              <ChevronRight
                aria-hidden
                className={`size-3.5 text-muted transition-transform ${isOpen ? 'rotate-90' : ''}`}
              />
            </span>
            <span className="block text-xs text-muted">{description}</span>
          </button>
        </h2>
        {actions}
      </div>
      {isOpen && <div className="space-y-4 border-s border-separator ps-4">{children}</div>}
    </section>
  )
}

/**
 * Pass the role 'status' for text that appears while the user is waiting, so that screen readers
 * announce it.
 */
export function Hint({ children, role }: { children: ReactNode; role?: 'status' }) {
  return (
    <p role={role} className="text-xs wrap-anywhere text-muted [&_code]:font-mono">
      {children}
    </p>
  )
}

export function Warning({ children }: { children: ReactNode }) {
  return (
    <p role="status" className="flex gap-1.5 text-xs">
      <TriangleAlert aria-hidden className="mt-0.5 size-3.5 shrink-0 text-warning" />
      <span className="min-w-0 wrap-anywhere">{children}</span>
    </p>
  )
}

/**
 * Labels serve as React keys and must be unique within one list. The wrapping div has the class
 * 'contents', which lets each label and value take part in the grid directly, so the columns line
 * up across lines.
 */
export function ValueLines({ lines }: { lines: readonly (readonly [label: string, value: string])[] }) {
  return (
    <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-xs">
      {lines.map(([label, value]) => (
        <div key={label} className="contents">
          <dt className="text-muted">{label}</dt>
          <dd className="min-w-0 font-mono wrap-anywhere">{value}</dd>
        </div>
      ))}
    </dl>
  )
}

export const LIST_CLASS = 'divide-y divide-separator rounded-md border border-border'
export const FIELD_PAIR_CLASS = 'grid gap-3 sm:grid-cols-2'
/**
 * Goes on a wrapper, not on the input itself, because the selector matches inputs inside the
 * element.
 */
export const MONO_FIELD_CLASS = '[&_input]:font-mono'

/** An input without autocorrection and autofill, for names, paths and keys. */
export function PlainInput({
  className = '',
  ...props
}: Omit<ComponentProps<typeof Input>, 'className'> & { className?: string }) {
  // The props are spread last, so a caller can override any default here. The class name is taken
  // out first, since it would otherwise replace 'min-w-0' instead of adding to it. Password fields
  // use 'new-password' because browsers often ignore 'off' for them.
  return (
    <Input
      autoComplete={props.type === 'password' ? 'new-password' : 'off'}
      autoCorrect="off"
      autoCapitalize="off"
      spellCheck={false}
      className={`min-w-0 ${className}`}
      {...props}
    />
  )
}

type FormProps = {
  /** Whether the form has unsaved input. */
  isEdited: boolean
  /** Called when the user leaves the page and discards the input. */
  onDiscard?: () => void
  /**
   * May return a promise. The form counts as submitting until it resolves.
   */
  onSubmit: () => unknown
  className?: string
  id?: string
  children: ReactNode
}

export function PanelForm({ isEdited, onDiscard, onSubmit, ...props }: FormProps) {
  const [isSubmitting, setSubmitting] = useState(false)
  // The confirmation is off during submission, so an onSubmit that closes or leaves the page
  // doesn't trigger a question about the input it is saving.
  useConfirmBeforeLeaving(isEdited && !isSubmitting, onDiscard)
  async function submit() {
    setSubmitting(true)
    await onSubmit()
    setSubmitting(false)
  }
  return (
    <form
      noValidate
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a new page.
        event.preventDefault()
        // React events bubble through the component tree, even out of a dialog's portal, so a form
        // around this one would otherwise be submitted too.
        event.stopPropagation()
        void submit()
      }}
      {...props}
    />
  )
}

type ResetProps = { label: string; isDisabled: boolean; isPending?: boolean; onPress: () => void }

/**
 * Resets a field. Doesn't take the focus, because a field that loses it would save the text that is about to
 * be reset.
 */
export function ResetButton({ label, ...props }: ResetProps) {
  return (
    <Button variant="ghost" className="shrink-0" aria-label={label} preventFocusOnPress {...props}>
      <RotateCcw aria-hidden />
      {t('Reset')}
    </Button>
  )
}

type SelectRowProps = Pick<SelectProps, 'options' | 'value' | 'onChange' | 'isDisabled'> & {
  title: string
  description?: ReactNode
}

/**
 * The title is also the select's accessible name, so it has to make sense without the description.
 */
export function PanelSelectRow({ title, description, ...select }: SelectRowProps) {
  return (
    <SettingsRow title={title} description={description}>
      <div className="w-52 max-w-full">
        <Select fullWidth aria-label={title} {...select} />
      </div>
    </SettingsRow>
  )
}

type NumberRowProps = {
  title: string
  description: ReactNode
  value: string
  placeholder: string
  isDisabled: boolean
  /** Called with the trimmed text, if it differs from `value`. */
  onCommit: (text: string) => void
}

/** A number field that saves on Enter or when it loses the focus. */
export function NumberRow({ title, description, value, placeholder, isDisabled, onCommit }: NumberRowProps) {
  // Undefined means that the user isn't editing and the field shows `value`. An empty string is
  // real input, which is why the field falls back with ?? and not with ||.
  const [typed, setTyped] = useState<string>()
  function commit() {
    setTyped(undefined)
    // With the value '8', typing ' 8 ' saves nothing, '12' saves '12', and clearing the field
    // saves ''. Enter clears the typed text, so the blur that follows finds undefined and doesn't
    // save a second time.
    if (typed !== undefined && typed.trim() !== value) onCommit(typed.trim())
  }
  return (
    <SettingsRow title={title} description={description}>
      <PlainInput
        aria-label={title}
        inputMode="numeric"
        className="w-24 tabular-nums"
        placeholder={placeholder}
        disabled={isDisabled}
        value={typed ?? value}
        onChange={({ target }) => setTyped(target.value)}
        onBlur={commit}
        onKeyDown={({ key }) => key === 'Enter' && commit()}
      />
    </SettingsRow>
  )
}
