/*
 * Renders a text field with a filtered list of suggested models, and a small button that looks
 * like a link. The caller owns the text: each change goes out through `onChange` and comes back as
 * `value`, from which the matching options are computed again. Suggestions only save typing,
 * because text that matches no option is accepted, too.
 */
import { Label } from '@heroui/react/label'
import { Check, ChevronDown } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button as ListButton } from 'react-aria-components/Button'
import { ComboBox } from 'react-aria-components/ComboBox'
import { Header, ListBox, ListBoxItem, ListBoxSection } from 'react-aria-components/ListBox'
import { Popover } from 'react-aria-components/Popover'
import { OPTION_ROW } from '../../../frame/controls/optionLists.tsx'
import { t } from '../../../frame/text/t.ts'
import { MODEL_NAME_LIMIT } from '../ollama/ollamaRules.ts'
import { PlainInput } from '../shared/panelParts.tsx'

/**
 * `tag` is the option's key and the text that fills the field when it is picked, so it must be
 * unique within a list. `name` is a readable title that the search also covers. `sizeLabel` is
 * only displayed.
 */
export type ModelSuggestion = { tag: string; name?: string; sizeLabel?: string }

type Props = {
  label: string
  /** Rendered beside the label. */
  action?: ReactNode
  placeholder: string
  options: readonly ModelSuggestion[]
  value: string
  /**
   * Receives the text untrimmed, so a caller that needs a bare model name has to trim it.
   */
  onChange: (text: string) => void
  isReadOnly?: boolean
}

/** A text field that suggests the options which contain the typed text. */
export function ModelNameCombobox({
  label,
  action,
  placeholder,
  options,
  value,
  onChange,
  isReadOnly = false,
}: Props) {
  // Normalized for the search only; the field keeps the text as typed. Every string contains the
  // empty string, so an empty field lists all options.
  const typed = value.trim().toLowerCase()
  // Tag and name are searched as one string, so either can match: "qwen3 coder" finds the tag
  // `qwen3-coder:30b` through the name "Qwen3 Coder". Without the default `''`, an option without
  // a name would match the text "undefined". If nothing matches, the button that opens the list
  // disappears as well.
  const matching = options.filter(({ tag, name = '' }) => `${tag} ${name}`.toLowerCase().includes(typed))
  return (
    <div className="relative">
      <ComboBox
        allowsCustomValue
        items={matching}
        inputValue={value}
        onInputChange={onChange}
        isReadOnly={isReadOnly}
        className="flex flex-col gap-1"
      >
        <Label>{label}</Label>
        <div className="relative">
          <PlainInput
            placeholder={placeholder}
            maxLength={MODEL_NAME_LIMIT}
            className="w-full pe-8 font-mono"
          />
          {matching.length > 0 && (
            <ListButton
              aria-label={t('Show suggestions')}
              className="absolute inset-y-0 end-0 px-2 text-muted disabled:opacity-45"
            >
              <ChevronDown aria-hidden className="size-4" />
            </ListButton>
          )}
        </div>
        <Popover className="popover w-(--trigger-width) overflow-y-auto p-1 text-sm">
          <ListBox className="outline-none">
            <ListBoxSection>
              <Header className="px-2 py-1 text-xs text-muted">{t('Suggestions')}</Header>
              {matching.map(({ tag, name, sizeLabel }) => (
                <ListBoxItem key={tag} id={tag} textValue={tag} className={`group ${OPTION_ROW}`}>
                  {name && <span className="truncate">{name}</span>}
                  <span className={`flex-1 truncate font-mono ${name ? 'text-xs text-muted' : ''}`}>
                    {tag}
                  </span>
                  <span className="shrink-0 text-xs text-muted tabular-nums">{sizeLabel}</span>
                  <Check
                    aria-hidden
                    className="invisible size-3.5 shrink-0 text-accent group-data-selected:visible"
                  />
                </ListBoxItem>
              ))}
            </ListBoxSection>
          </ListBox>
        </Popover>
      </ComboBox>
      {action && <div className="absolute end-0 top-0 flex">{action}</div>}
    </div>
  )
}

/**
 * The explicit type matters inside a form, where a button without one would submit it. An icon
 * passed as a direct child gets its size from the class here, so callers don't set one.
 */
export function FieldLink({ onPress, children }: { onPress: () => void; children: ReactNode }) {
  return (
    <button
      type="button"
      className="inline-flex items-center gap-1 rounded-sm text-xs text-muted underline outline-focus hover:text-foreground focus-visible:outline-2 [&>svg]:size-3"
      onClick={onPress}
    >
      {children}
    </button>
  )
}
