/*
 * Tests the file picker through the hidden input that it adds to the page. `choose` sets files and
 * fires `change`, as a browser does after its dialog.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { pickBrowserFiles } from './pickBrowserFiles.ts'

// Keeps `input.click()` from opening a real dialog.
vi.spyOn(HTMLInputElement.prototype, 'click').mockReturnValue()
const input = () => document.querySelector<HTMLInputElement>('input[type=file]')!

afterEach(() => void vi.useRealTimers())

function choose(...names: string[]) {
  const chosen = new DataTransfer()
  for (const name of names) chosen.items.add(new File([], name))
  input().files = chosen.files
  input().dispatchEvent(new Event('change'))
}

it('waits for files that a phone hands over long after its dialog has closed', async () => {
  vi.useFakeTimers()
  const picked = pickBrowserFiles([{ extensions: ['png', '.jpg'] }])
  expect(input().accept).toBe('.png,.jpg')
  // This input knows the `cancel` event, so the focus must be ignored. If it started the
  // one-second timer, the ten seconds below would settle the promise with an empty list.
  window.dispatchEvent(new Event('focus'))
  vi.advanceTimersByTime(10_000)
  choose('late.png')
  expect((await picked).map(({ name }) => name)).toEqual(['late.png'])
  expect(input()).toBeNull()
})

it('returns no files when the user cancels', async () => {
  const picked = pickBrowserFiles()
  input().dispatchEvent(new Event('cancel'))
  expect(await picked).toEqual([])
})
