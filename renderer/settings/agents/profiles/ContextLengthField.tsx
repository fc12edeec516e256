/*
 * Renders the number field for a local model's context length and tells why that length can't be
 * changed. The parent owns the typed text and the browser's bad-input flag; the field parses both
 * on render, so its error can't get out of step with the text. The hint also comes from the
 * parent, which can use `whyNoContextLength` or `contextLengthHint` for it.
 */
import { type ReactNode, useId } from 'react'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { t } from '../../../frame/text/t.ts'
import type { AgentHostAdapter } from '../host/createAgentHostAdapter.ts'
import {
  LOCAL_CONTEXT_LENGTH_MAX,
  LOCAL_CONTEXT_LENGTH_MIN,
  canCarryContextAlias,
  parseLocalContextLength,
} from '../ollama/ollamaRules.ts'
import { contextLengthBounds } from '../ollama/ollamaScripts.ts'
import { whyOllamaIsOutOfReach } from '../ollama/runOllamaScript.ts'
import { Hint, PlainInput } from '../shared/panelParts.tsx'

/**
 * The value of a number input is an empty string while its text isn't a number, so `text` alone
 * can't tell an empty field from a wrong one. `isBadInput` holds the browser's `validity.badInput`
 * for that.
 */
export type TypedLength = { text: string; isBadInput: boolean }

type Props = {
  typed: TypedLength
  onChange: (typed: TypedLength) => void
  isDisabled: boolean
  hint: string
  children?: ReactNode
}

export function ContextLengthField({ typed, onChange, isDisabled, hint, children }: Props) {
  const id = useId()
  const isInvalid = parseLocalContextLength(typed.text, typed.isBadInput).kind === 'invalid'
  return (
    <div className="flex flex-col gap-1">
      <label htmlFor={id} className="label">
        {t('Context length')}
      </label>
      <div className="flex gap-2">
        <PlainInput
          id={id}
          type="number"
          inputMode="numeric"
          min={LOCAL_CONTEXT_LENGTH_MIN}
          max={LOCAL_CONTEXT_LENGTH_MAX}
          step={1}
          className="w-44 tabular-nums"
          placeholder={t("The model's default")}
          aria-invalid={isInvalid}
          disabled={isDisabled}
          value={typed.text}
          // `onChange` isn't called when one invalid text replaces another, because the field's value stays
          // empty. So handle `onInput`, too.
          onInput={({ currentTarget }) =>
            onChange({ text: currentTarget.value, isBadInput: currentTarget.validity.badInput })
          }
          onChange={({ target }) => onChange({ text: target.value, isBadInput: target.validity.badInput })}
        />
        {children}
      </div>
      <FormError text={isInvalid ? contextLengthBounds() : undefined} />
      <Hint>{hint}</Hint>
    </div>
  )
}

/**
 * Returns the reason why this model's context length can't be changed, or undefined if it can.
 * `needsTerminal` is false for restoring the default, which runs no script.
 */
export function whyNoContextLength(
  host: AgentHostAdapter,
  baseModel: string,
  needsTerminal: boolean,
): string | undefined {
  // The order decides which single reason the user reads: for a machine that is offline and also
  // read-only, it's the first.
  if (!host.isOnline) return t('That machine is offline.')
  if (!host.canWrite) return t("This device isn't allowed to change that machine's settings.")
  if (!canCarryContextAlias(baseModel)) return t("The context length of a model with this name can't be set.")
  // Checked last and only on request, so the default can be restored even while Ollama is out of
  // reach.
  return needsTerminal ? whyOllamaIsOutOfReach(host) : undefined
}

export const contextLengthHint = () =>
  t('In tokens. Ollama creates a copy of the model with this length, which takes up no disk space.')
