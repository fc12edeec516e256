import { Input } from '@heroui/react/input'
import type { FormEvent, ReactNode } from 'react'
import { Select } from '../../../frame/controls/select/Select.tsx'
import type { SelectOption } from '../../../frame/controls/select/selectOption.ts'
import { SwitchLabel } from '../../../frame/controls/SwitchLabel.tsx'
import { useCompactLayout } from '../../../runtime/values/viewport.ts'
import type { ScheduleDraft } from '../scheduleDraft.ts'

export type DraftProps = { draft: ScheduleDraft; onChange: (change: Partial<ScheduleDraft>) => void }

type Labelled = { label: string; description?: string }

export function ScheduleEditorSection({
  title,
  description,
  children,
}: {
  title: string
  description?: string
  children: ReactNode
}) {
  return (
    <section className="flex flex-col gap-3 border-t border-border pt-4">
      <div>
        <h3 className="font-semibold">{title}</h3>
        {description && <p className="text-xs text-muted">{description}</p>}
      </div>
      {children}
    </section>
  )
}

/** A row with a label. The control must set the same label for screen readers. */
export function ScheduleFieldRow({ label, description, children }: Labelled & { children: ReactNode }) {
  const isCompact = useCompactLayout()
  return (
    <div className={`flex ${isCompact ? 'flex-col gap-1.5' : 'min-h-control items-center gap-4'}`}>
      <FieldText label={label} description={description} />
      <div className={`flex items-center gap-2 ${isCompact ? '' : 'w-60 shrink-0'}`}>{children}</div>
    </div>
  )
}

export function SelectRow<Id extends string>({
  label,
  description,
  onChange,
  ...select
}: Labelled & {
  options: readonly (SelectOption & { id: Id })[]
  value: Id
  placeholder?: string
  onChange: (id: Id) => void
}) {
  return (
    <ScheduleFieldRow label={label} description={description}>
      <Select
        {...select}
        fullWidth
        aria-label={label}
        className="min-w-0"
        onChange={(id) => id && onChange(id as Id)}
      />
    </ScheduleFieldRow>
  )
}

export function SwitchRow({
  label,
  description,
  ...control
}: Labelled & { isSelected: boolean; onChange: (isOn: boolean) => void }) {
  return (
    <div className="flex min-h-control items-center gap-4">
      <FieldText label={label} description={description} />
      <SwitchLabel aria-label={label} {...control} />
    </div>
  )
}

type NumberProps = {
  label: string
  value: string
  min: number
  max: number
  step?: 'any'
  suffix?: string
  placeholder?: string
  onChange: (text: string) => void
}

export function NumberRow({ description, ...field }: Labelled & NumberProps) {
  return (
    <ScheduleFieldRow label={field.label} description={description}>
      <NumberFieldWithSuffix {...field} />
    </ScheduleFieldRow>
  )
}

/**
 * Represents invalid input, such as "5-". The browser then reports an empty value, which must not be mistaken
 * for an empty field.
 */
const UNREADABLE = '?'

export function NumberFieldWithSuffix({ label, suffix, value, onChange, ...input }: NumberProps) {
  const read = ({ currentTarget: field }: FormEvent<HTMLInputElement>) =>
    onChange(field.validity.badInput ? UNREADABLE : field.value)
  return (
    <>
      <Input
        {...input}
        type="number"
        aria-label={label}
        className="w-0 flex-1 tabular-nums"
        // While the input is invalid, the browser reports an empty value. React must get the same value here,
        // because it would otherwise replace what the user typed.
        value={value === UNREADABLE ? '' : value}
        // `onChange` isn't called when an empty field changes to an invalid text, but `onInput` is.
        onInput={read}
        onChange={read}
      />
      {suffix && <span className="text-xs text-muted">{suffix}</span>}
    </>
  )
}

function FieldText({ label, description }: Labelled) {
  return (
    <div className="min-w-0 flex-1">
      <p>{label}</p>
      {description && <p className="text-xs text-muted">{description}</p>}
    </div>
  )
}
