/*
 * Shows a text field with a list of fonts, in which a typed name stays a local draft until it is
 * confirmed. Typing opens the list and filters it, and choosing an option or pressing Enter stores
 * the font. Escape or leaving the field drops the draft. A wrapper around the field catches Enter
 * and Escape on their way down, and controls the list through the state that the combobox provides
 * as context.
 */
import { Check, ChevronDown } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, use, useState } from 'react'
import {
  Button as PlainButton,
  ComboBox,
  ComboBoxStateContext,
  Input,
  ListBox,
  ListBoxItem,
  Popover,
} from 'react-aria-components/ComboBox'
import { isComposing } from '../../../frame/util/isComposing.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { OPTION_ROW } from '../../../frame/controls/optionLists.tsx'
import type { SelectOption } from '../../../frame/controls/select/selectOption.ts'
import { t } from '../../../frame/text/t.ts'
import { isFontFamilyName } from './localFonts.ts'
import { familyOfOption, fontOptionId } from './terminalOptions.ts'

type Props = {
  /** Empty for the default font. */
  value: string
  options: readonly SelectOption[]
  onChange: (family: string) => void
}

/** Selects a font. A typed name applies only after Enter, because each change redraws all terminals. */
export function FontFamilyCombobox({ value, options, onChange }: Props) {
  // Undefined means that there is no draft and the field follows the stored value. An empty text
  // is a draft of its own: the user has cleared the field.
  const [typed, setTyped] = useState<string>()
  const text = typed ?? value
  // The name is checked without outer spaces, in the same form in which Enter stores it.
  const isValid = isFontFamilyName(text.trim())
  // Only a draft filters the list. With the stored font in the field, the list still offers all
  // options instead of just that font. A draft of " Mono " becomes "mono" and keeps the families
  // that contain it in upper or lower case.
  const query = typed?.trim().toLowerCase() ?? ''
  const shown = options.filter(({ id }) => familyOfOption(id).toLowerCase().includes(query))

  function store(family: string) {
    // Dropping the draft lets the field show the stored value again. Choosing the current font
    // ends here, without a call that would redraw the terminals.
    setTyped(undefined)
    if (family !== value) onChange(family)
  }
  return (
    <>
      <ComboBox
        aria-label={t('Terminal font')}
        className="w-full"
        allowsCustomValue
        // Don't open the menu whenever the text changes, because the text also changes when the user presses
        // Escape.
        menuTrigger="manual"
        isInvalid={!isValid}
        items={shown}
        inputValue={text}
        value={fontOptionId(value)}
        onInputChange={(next) => setTyped(next === value ? undefined : next)}
        onChange={(id) => (id === null ? setTyped(undefined) : store(familyOfOption(String(id))))}
        onBlur={() => setTyped(undefined)}
      >
        <ComboboxKeyGuard onCommit={() => isValid && store(text.trim())} onCancel={() => setTyped(undefined)}>
          <Input
            placeholder={t('Default')}
            maxLength={256}
            className="h-control w-full rounded-md bg-field ps-2 pe-7 text-sm text-foreground ring-focus outline-none placeholder:text-muted focus:ring-1 data-invalid:ring-1 data-invalid:ring-danger"
          />
          <PlainButton
            aria-label={t('Show fonts')}
            className="absolute inset-y-0 end-0 grid w-7 place-items-center"
          >
            <ChevronDown className="size-3.5" />
          </PlainButton>
        </ComboboxKeyGuard>
        <Popover placement="bottom end" offset={4} className="popover flex w-(--trigger-width) flex-col">
          <ListBox<SelectOption> className="max-h-62 min-h-0 overflow-y-auto p-1 text-sm">
            {({ id, label, detail }) => (
              <ListBoxItem id={id} textValue={familyOfOption(id)} className={OPTION_ROW}>
                <span className="flex min-w-0 flex-1 flex-col">
                  <span className="truncate">{label}</span>
                  {detail && <span className="text-xs text-muted">{detail}</span>}
                </span>
                {id === fontOptionId(value) && (
                  <Check aria-hidden className="size-3.5 shrink-0 text-accent" />
                )}
              </ListBoxItem>
            )}
          </ListBox>
        </Popover>
      </ComboBox>
      {isValid ? (
        text !== value && <p>{t('Press Enter to use this font.')}</p>
      ) : (
        <FormError text={t("This isn't a valid font name.")} />
      )}
      {(value || text) && (
        <Button size="sm" variant="ghost" onPress={() => store('')}>
          {t('Reset to default')}
        </Button>
      )}
    </>
  )
}

/**
 * Handles Enter and Escape before the combobox does. The combobox would select an option on Enter, and pass
 * Escape on to the overlay.
 */
function ComboboxKeyGuard({
  onCommit,
  onCancel,
  children,
}: {
  onCommit: () => void
  onCancel: () => void
  children: ReactNode
}) {
  // The state comes from the surrounding ComboBox, so this component has to be rendered inside it.
  const menu = use(ComboBoxStateContext)
  function handleKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' && event.key !== 'Escape') return
    // While an input method is composing text, Enter and Escape belong to it. The event is kept
    // from the combobox, but its default action stays, so that the composition can be confirmed or
    // cancelled.
    if (isComposing(event)) return event.stopPropagation()
    // The attribute is set while an option in the list is highlighted. The combobox then handles
    // Enter itself and selects that option through onChange.
    if (event.key === 'Enter' && (event.target as Element).hasAttribute('aria-activedescendant')) return
    event.preventDefault()
    event.stopPropagation()
    // With an invalid name, the commit does nothing: the draft and its error message stay, and
    // only the list closes.
    if (event.key === 'Enter') onCommit()
    else onCancel()
    menu?.setOpen(false)
  }
  return (
    <div
      data-overlay-escape-owner
      className="relative"
      onKeyDownCapture={handleKeyDown}
      onInput={() => menu?.open(null, 'input')}
    >
      {children}
    </div>
  )
}
