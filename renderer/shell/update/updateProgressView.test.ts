/*
 * Covers rounding, clamping and the byte line for known and unknown sizes. 100.4 becomes 100, and
 * 12.5 rounds up to 13 even though a total of 0 makes the progress indeterminate.
 */
import { expect, it } from 'vitest'
import { formatBytes } from '../../frame/util/formatBytes.ts'
import { updateProgressView } from './updateProgressView.ts'

it.each([
  [100.4, 0, 2048, { determinate: true, percent: 100, byteLine: `${formatBytes(0)} / ${formatBytes(2048)}` }],
  [12.5, 0, 0, { determinate: false, percent: 13, byteLine: undefined }],
])('shows a progress of %d percent and %i of %i bytes as %j', (percent, transferred, total, view) => {
  expect(updateProgressView(percent, transferred, total)).toEqual(view)
})

// The -3 is clamped to 0.
it('shows the progress of a download of unknown size', () => {
  const view = { determinate: false, percent: 0, byteLine: formatBytes(5e6) }
  expect(updateProgressView(-3, 5e6, null)).toEqual(view)
})
