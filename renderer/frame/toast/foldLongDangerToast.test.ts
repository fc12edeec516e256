/*
 * Checks where the full error text goes once a title is shortened, and that texts exactly at the
 * limits stay whole.
 */
import { expect, it } from 'vitest'
import { foldLongDangerToast } from './foldLongDangerToast.ts'

/**
 * 17 characters repeated 20 times, less the trailing space, give 339, well above the limit of 160.
 */
const output = 'remote: rejected '.repeat(20).trim()
const long = 'x'.repeat(161)
/**
 * The part before the colon has 81 characters, one more than a label may have, so the whole text
 * is cut like an unlabelled one.
 */
const unlabelled = `${'y'.repeat(81)}: ${output}`

it.each([
  ['a long line', long, undefined, `${'x'.repeat(139)}…`, long],
  ['output after a label', `Push failed: ${output}`, undefined, 'Push failed', output],
  ['a label that is too long', unlabelled, undefined, `${unlabelled.slice(0, 139).trimEnd()}…`, unlabelled],
  ['five short lines', 'a\nb\nc\r\nd\ne', undefined, 'a', 'a\nb\nc\r\nd\ne'],
  [
    'output beside another description',
    `Push failed: ${output}`,
    'Try later',
    'Push failed',
    `Try later\n\n${output}`,
  ],
  [
    'output that the description repeats',
    `Push failed: ${output}`,
    `> ${output}`,
    'Push failed',
    `> ${output}`,
  ],
])('shortens the title of an error toast: %s', (_name, title, description, shortTitle, rest) => {
  expect(foldLongDangerToast('danger', title, description)).toEqual({ title: shortTitle, description: rest })
})

it.each([
  ['160 characters', 'danger', 'x'.repeat(160)],
  ['four lines', 'danger', 'a\nb\nc\nd'],
  ['a success message', 'success', long],
] as const)('keeps the full title of a toast: %s', (_name, variant, title) => {
  expect(foldLongDangerToast(variant, title)).toEqual({ title, description: undefined })
})
