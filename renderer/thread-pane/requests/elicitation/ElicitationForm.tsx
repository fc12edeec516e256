/*
 * Shows a tool's request one field at a time and sends the answer. The draft from
 * `useRequestDraft` holds the committed values, text not yet added, text that an option replaced,
 * and the current step. Edits from `ElicitationFieldControl` go into the committed values, while
 * checks, tabs and submission use those values merged with the pending text by `withTyped`. A
 * request to visit a page has no fields, so it shows only its link and counts as being on its last
 * step.
 */
import { ClipboardPen, ExternalLink as ExternalLinkIcon } from 'lucide-react'
import { useId } from 'react'
import { t } from '../../../frame/text/t.ts'
import { dropKey } from '../../../state/app/recordKeys.ts'
import { ExternalLink } from '../formKit/ExternalLink.tsx'
import { QuestionFormHeader, QuestionStepTabs } from '../formKit/QuestionFormHeader.tsx'
import { useRequestDraft } from '../formKit/useRequestDraft.ts'
import { QuestionFormFooter, QuestionFormShell } from '../formKit/QuestionFormShell.tsx'
import type { RequestFormProps } from '../types.ts'
import { ElicitationFieldControl } from './ElicitationFieldControl.tsx'
import {
  buildElicitationAccept,
  type ElicitationValue,
  type ElicitationValues,
  initialElicitationValues,
  isChoice,
  isElicitationValueValid,
  isEmptyValue,
  valuesAsMessage,
} from './elicitationFields.ts'
import type { ElicitationLink, ElicitationParams } from './elicitationParams.ts'

type Draft = {
  values: ElicitationValues
  /** Text that hasn't been added to the chosen values yet, keyed by field. */
  typed?: Readonly<Record<string, string>>
  /** Typed text that was replaced when the user chose an option, keyed by field. */
  replaced?: Readonly<Record<string, string>>
  activeIndex: number
}

/**
 * Merges pending text into the lists, so that a user who submits without pressing Add doesn't lose
 * it. The values {tags: [a]} with the typed text " b " give {tags: [a, b]}. Blank text adds
 * nothing, and text that is already in the list isn't added twice.
 */
function withTyped({ values, typed = {} }: Pick<Draft, 'values' | 'typed'>): ElicitationValues {
  const added = Object.entries(typed).flatMap(([key, text]) => {
    const chosen = values[key]
    const others = typeof chosen === 'object' ? chosen : []
    return text.trim() ? [[key, [...new Set([...others, text.trim()])]] as const] : []
  })
  return { ...values, ...Object.fromEntries(added) }
}

export function ElicitationForm({
  threadId,
  requestId,
  params,
  isDisabled,
  isPending,
  onSubmit,
}: RequestFormProps & { params: ElicitationParams }) {
  const formId = useId()
  const { message, sourceText } = params
  const fields = params.mode === 'form' ? params.fields : []
  // `chosen` holds only what was committed, and edits must build on it. If they built on the
  // merged `values`, pending text would be stored as a chosen value while it still stands in the
  // input.
  const [{ values: chosen, typed = {}, replaced = {}, activeIndex }, change] = useRequestDraft(
    threadId,
    requestId,
    (): Draft => ({ values: initialElicitationValues(fields), activeIndex: 0 }),
    (given) => valuesAsMessage(fields, withTyped(given)),
  )
  const values = withTyped({ values: chosen, typed })
  // An update returns only the part of the draft that it changes.
  const setValues = (next: ElicitationValues) => change(() => ({ values: next }))
  const setActiveIndex = (index: number) => change(() => ({ activeIndex: index }))
  const active = fields[activeIndex]
  // Without fields, this compares 0 with -1 and is true, so a link request can be answered at
  // once.
  const isLastStep = activeIndex >= fields.length - 1
  // Checks all fields, not just the visible one, because the tabs let the user skip ahead. With no
  // fields the result is true.
  const areValid = (given: ElicitationValues) =>
    fields.every((field) => isElicitationValueValid(field, given[field.key]))
  const canAdvance = !active || isElicitationValueValid(active, values[active.key])
  const advance = () => setActiveIndex(Math.min(activeIndex + 1, fields.length - 1))

  // Takes the values as an argument because `handleChoice` submits an answer that this render's
  // `values` doesn't contain yet.
  function submit(given: ElicitationValues) {
    if (!isDisabled && areValid(given)) onSubmit(buildElicitationAccept(params, given), 'answered')
  }

  function handleChange(key: string, value: ElicitationValue) {
    setValues({ ...chosen, [key]: value })
    // If the user has restored the text that an option had replaced, forget the stored copy. Otherwise, the
    // text would return after the user deletes it.
    if (value === replaced[key]) change(() => ({ replaced: dropKey(replaced, key) }))
  }

  function handleChoice(value: ElicitationValue, submits: boolean) {
    if (!active) return
    // Has to be read before the choice overwrites it. If the user typed "teal-ish" and then
    // chooses `red`, the text moves to `replaced` and the value becomes `red`. A previous option
    // or an empty value isn't worth keeping.
    const before = chosen[active.key]
    if (typeof before === 'string' && before && !isChoice(active, before))
      change(() => ({ replaced: { ...replaced, [active.key]: before } }))
    setValues({ ...chosen, [active.key]: value })
    // An invalid choice is stored but keeps the user on this step, where the error shows.
    if (!isElicitationValueValid(active, value)) return
    // The draft update above isn't visible in `values` during this render, so the new answer is
    // merged in by hand. Using `values` alone would submit the previous answer.
    if (submits && isLastStep) submit({ ...values, [active.key]: value })
    else advance()
  }

  const title = active?.label ?? message
  // True when the message is empty or already visible as the title or description. The line above
  // the title then names only the source, which avoids showing the same text twice. A link request
  // has no active field, so its message is the title.
  const isMessageShown = !message || message === title || message === active?.description
  // An empty optional field is valid but not answered, hence both checks. Pending text counts,
  // because the merged values are used.
  const steps = fields.map((field) => ({
    id: field.key,
    label: field.label,
    answered: !isEmptyValue(values[field.key]) && isElicitationValueValid(field, values[field.key]),
  }))
  // A link request becomes a list with one entry, so both modes share the same rendering.
  const links = params.mode === 'url' ? [{ url: params.url, title: t('Open the link') }] : params.links
  return (
    <QuestionFormShell
      formId={formId}
      activeStepId={active?.key ?? ''}
      isLastStep={isLastStep}
      canAdvance={canAdvance}
      isDisabled={isDisabled}
      onAdvance={advance}
      onSubmit={() => submit(values)}
      header={
        <QuestionFormHeader
          icon={ClipboardPen}
          eyebrow={isMessageShown ? sourceText : `${sourceText} · ${message}`}
          title={title}
          showsTitle
          description={active?.description}
          isRequired={active?.isRequired}
          hint={active?.type === 'array' && t('Choose all that apply.')}
          tabs={
            steps.length > 1 && (
              <QuestionStepTabs
                steps={steps}
                activeIndex={activeIndex}
                isDisabled={isDisabled}
                onSelect={setActiveIndex}
              />
            )
          }
        />
      }
      footer={
        <QuestionFormFooter
          formId={formId}
          isLastStep={isLastStep && params.mode === 'form'}
          canSubmit={isLastStep ? areValid(values) : canAdvance}
          isDisabled={isDisabled}
          isPending={isPending}
          onSubmitEarly={!isLastStep && areValid(values) ? () => submit(values) : undefined}
          onDecline={() => onSubmit({ action: 'decline' }, 'declined')}
        />
      }
    >
      {links.map((link) => (
        <Link key={link.url} {...link} />
      ))}
      {active && (
        <ElicitationFieldControl
          key={active.key}
          formId={formId}
          field={active}
          value={chosen[active.key] ?? ''}
          isDisabled={isDisabled}
          onChange={(value) => handleChange(active.key, value)}
          typed={typed[active.key] ?? ''}
          replaced={replaced[active.key]}
          onType={(text) => change((given) => ({ typed: { ...given.typed, [active.key]: text } }))}
          onChoice={handleChoice}
        />
      )}
    </QuestionFormShell>
  )
}

/** The title is untrusted, so the real address is shown too. */
function Link({ url, title }: ElicitationLink) {
  // `new URL` throws on an address it can't parse, which would break the render.
  // `parseElicitationParams` therefore lets through only addresses that pass `isOpenable`.
  return (
    <div className="flex flex-col items-start pl-6">
      <ExternalLink
        href={url}
        className="flex min-h-row items-center gap-1.5 rounded-sm text-sm underline outline-focus focus-visible:outline-2"
      >
        {title}
        <ExternalLinkIcon aria-hidden className="size-3.5 shrink-0" />
      </ExternalLink>
      <span className="max-h-16 overflow-y-auto font-mono wrap-anywhere text-muted">{new URL(url).href}</span>
    </div>
  )
}
