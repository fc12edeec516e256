/*
 * Holds the rules for form fields, from a tool's schema to the reply. `parseElicitationField`
 * reduces a raw schema to a flat field with its choices, and `initialElicitationValues` gives the
 * starting answers. `isElicitationValueValid` then decides what may be sent, and
 * `buildElicitationAccept` shapes the reply without checking again, so callers must validate
 * first. All functions here are free of state and share one notion of an empty value.
 */
import * as z from 'zod'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import { parseUrl } from '../../../contracts/helpers/parseUrl.ts'
import { lazy } from '../../../contracts/kit.ts'
import type { QuestionOption } from '../formKit/QuestionOptionList.tsx'
import type { ElicitationParams } from './elicitationParams.ts'

/** An empty string means that a field, of whatever type, has no value. */
export type ElicitationValue = string | number | boolean | readonly string[]
export type ElicitationValues = Readonly<Record<string, ElicitationValue>>

/** The schema of a field, which comes from the tool. Keywords with a value of the wrong type are ignored. */
const KeywordsSchema = lazy(() => {
  // The fallback sits on each keyword, not on the whole object, so a minimum of "3" is dropped
  // while the title beside it survives.
  const text = z.string().optional().catch(undefined)
  const number = z.number().optional().catch(undefined)
  return z.object({
    type: text,
    title: text,
    description: text,
    format: text,
    pattern: text,
    placeholder: text,
    minimum: number,
    maximum: number,
    minLength: number,
    maxLength: number,
    minItems: number,
    maxItems: number,
    allowCustom: z.boolean().optional().catch(undefined),
    default: z
      .union([z.string(), z.number(), z.boolean(), z.array(z.string())])
      .optional()
      .catch(undefined),
  })
})

export type ElicitationField = z.infer<typeof KeywordsSchema> & {
  key: string
  label: string
  isRequired: boolean
  /**
   * An empty list means that the field accepts free input.
   */
  choices: QuestionOption[]
}

export function parseElicitationField(key: string, raw: unknown, isRequired: boolean): ElicitationField {
  // A schema that isn't an object still yields a field: free text, labelled with its key.
  const schema = isRecord(raw) ? raw : {}
  const keywords = KeywordsSchema.parse(schema)
  // For a list, the options describe its entries and so sit under `items`.
  const choices = choicesOf(keywords.type === 'array' && isRecord(schema.items) ? schema.items : schema)
  return { ...keywords, key, label: keywords.title || key, isRequired, choices }
}

function choicesOf({ oneOf, anyOf, enum: values, enumNames }: Record<string, unknown>): QuestionOption[] {
  // The first of the two that is an array wins over `enum`, even if it is empty.
  const titled = [oneOf, anyOf].find(Array.isArray)?.filter(isRecord)
  const plain = Array.isArray(values) ? values : []
  const names = Array.isArray(enumNames) ? enumNames : []
  const entries: Record<string, unknown>[] =
    titled ?? plain.map((value, index) => ({ const: value, title: names[index] }))
  return entries.flatMap(({ const: optionId, title, description }) => {
    // Options that aren't strings are dropped only after names were matched by position, so the
    // names stay aligned. The enum [1, m] with the names [One, Medium] gives just `m`, labelled
    // Medium. An option without a name uses its id.
    if (typeof optionId !== 'string') return []
    return {
      optionId,
      label: typeof title === 'string' ? title : optionId,
      ...(typeof description === 'string' && { description }),
    }
  })
}

/** A required switch that the user doesn't touch counts as off. */
export function initialElicitationValues(fields: readonly ElicitationField[]): ElicitationValues {
  return Object.fromEntries(
    fields.map((field) => [
      field.key,
      field.default ?? (field.type === 'boolean' && field.isRequired ? false : ''),
    ]),
  )
}

/** Formats what the user filled in as a message, for when the agent no longer accepts the form. */
export function valuesAsMessage(fields: readonly ElicitationField[], values: ElicitationValues): string {
  // Answers that still equal their starting value are left out, so the message holds only what the
  // user changed.
  const initial = initialElicitationValues(fields)
  return fields
    .filter(({ key }) => !isEmptyValue(values[key]) && !isSameData(values[key], initial[key]))
    .map(({ key, label, choices }) => {
      // Wrapping and flattening lets single values and lists take the same path. The value [s, x]
      // with `s` labelled Small becomes "Small, x".
      const given = [values[key]].flat().map(String)
      const names = given.map((one) => choices.find(({ optionId }) => optionId === one)?.label ?? one)
      return `${label}\n${names.join(', ')}`
    })
    .join('\n\n')
}

export function isEmptyValue(value: ElicitationValue | undefined): boolean {
  // `false`, 0 and NaN are not empty: the first two are real answers, and NaN has to reach the
  // validity check to be rejected.
  return value === undefined || value === '' || (Array.isArray(value) && value.length === 0)
}

export const isChoice = ({ choices }: ElicitationField, value: unknown): boolean =>
  choices.some(({ optionId }) => optionId === value)

const isDate = (text: string) => !Number.isNaN(Date.parse(text))
const FORMATS: Partial<Record<string, (text: string) => boolean>> = {
  email: (text) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text),
  uri: (text) => parseUrl(text) !== undefined,
  date: isDate,
  'date-time': isDate,
}

/**
 * `pattern` is only shown, never evaluated, because an untrusted expression could block the window forever.
 */
export function isElicitationValueValid(
  field: ElicitationField,
  value: ElicitationValue | undefined,
): boolean {
  // Runs before the type checks, so an optional list with `minItems` 2 may stay empty but may not
  // hold just one entry.
  if (isEmptyValue(value)) return !field.isRequired
  const isAllowed = (text: unknown) =>
    field.allowCustom || field.choices.length === 0 || isChoice(field, text)
  switch (field.type) {
    case 'number':
    case 'integer': {
      // Neither check converts its argument, so the string "5" fails, as do NaN and, for an
      // integer, 1.5.
      const isNumber = field.type === 'integer' ? Number.isInteger(value) : Number.isFinite(value)
      return isNumber && isWithin(Number(value), field.minimum, field.maximum)
    }
    case 'boolean':
      return typeof value === 'boolean'
    case 'array':
      return (
        Array.isArray(value) &&
        value.every(isAllowed) &&
        isWithin(value.length, field.minItems, field.maxItems)
      )
    default:
      // The length counts UTF-16 units, as the input's own `maxLength` does, so many emoji count
      // as two. A format without an entry in `FORMATS` passes.
      return (
        typeof value === 'string' &&
        isAllowed(value) &&
        isWithin(value.length, field.minLength, field.maxLength) &&
        (FORMATS[field.format ?? '']?.(value) ?? true)
      )
  }
}

/**
 * Both bounds are inclusive, and a missing one doesn't limit.
 */
const isWithin = (value: number, least = -Infinity, most = Infinity) => value >= least && value <= most

export function buildElicitationAccept(params: ElicitationParams, values: ElicitationValues) {
  // Optional fields left empty are omitted instead of being sent as empty strings. For a link
  // request this is `false`, so the reply has no `content` at all.
  const sent =
    params.mode === 'form' &&
    params.fields.filter(({ key, isRequired }) => isRequired || !isEmptyValue(values[key]))
  return {
    action: 'accept',
    ...(sent && { content: Object.fromEntries(sent.map(({ key }) => [key, values[key]])) }),
    ...('_meta' in params && { _meta: params._meta }),
  }
}
