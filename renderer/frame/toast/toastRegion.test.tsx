import { afterEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { toast } from './toast.ts'
import { ToastRegion } from './ToastRegion.tsx'

const shown = () => document.querySelectorAll('.xv-toast:not([data-exiting])').length
const keys: string[] = []
const show = (...args: Parameters<typeof toast.danger>) => keys.push(toast.danger(...args))

afterEach(async () => {
  for (const key of keys.splice(0)) toast.close(key)
  await expect.poll(shown).toBe(0)
})

it('runs the action, then closes, even when the action throws', async () => {
  const failures: unknown[] = []
  const catchFailure = (event: ErrorEvent) => {
    event.preventDefault()
    failures.push(event.error)
  }
  window.addEventListener('error', catchFailure)
  await render(<ToastRegion />)
  const retry = () => {
    throw new Error('Still offline')
  }
  show('Push failed', { actionProps: { children: 'Retry', onPress: retry } })
  await page.getByRole('button', { name: 'Retry' }).click()
  await expect.poll(shown).toBe(0)
  expect(failures).toHaveLength(1)
  window.removeEventListener('error', catchFailure)
})

it('is pressed as a whole where it has no action', async () => {
  await render(<ToastRegion />)
  const onPress = vi.fn()
  show('The agent waits for you', { onPress })
  await page.getByText('The agent waits for you').click()
  expect(onPress).toHaveBeenCalledOnce()
})

it('copies by a small button in its corner', async () => {
  await render(<ToastRegion />)
  const onPress = vi.fn()
  show(`Push failed: ${'rejected '.repeat(40)}`, {
    actionProps: { children: 'Kopieren', isCopy: true, onPress },
  })
  await expect.element(page.getByText('Push failed', { exact: true })).toBeVisible()
  await page.getByRole('button', { name: 'Kopieren' }).click()
  expect(onPress).toHaveBeenCalledOnce()
})

function swipe(dx: number, dy = 0, pointerType = 'touch') {
  const element = document.querySelector<HTMLElement>('.xv-toast')!
  element.setPointerCapture = () => {} // Only real pointers can be captured.
  const send = (type: string, x: number, y: number) =>
    element.dispatchEvent(
      new PointerEvent(type, {
        pointerId: 3,
        pointerType,
        isPrimary: true,
        clientX: x,
        clientY: y,
        bubbles: true,
      }),
    )
  send('pointerdown', 300, 300)
  send('pointermove', 300 + dx, 300 + dy)
  const offset = element.style.getPropertyValue('--xv-toast-swipe-y')
  send('pointerup', 300 + dx, 300 + dy)
  return { element, offset }
}

it('is swiped away by a finger, far enough, and not pressed by that', async () => {
  await render(<ToastRegion />)
  const onPress = vi.fn()
  show('The agent waits for you', { onPress })
  await expect.poll(shown).toBe(1)

  expect(swipe(0, -300).offset).toBe('-24px')
  swipe(50)
  swipe(200, 0, 'mouse')
  expect(document.querySelector('[data-swipe-dismissing]')).toBeNull()

  const { element } = swipe(-70)
  element.querySelector<HTMLElement>('.xv-toast__row')!.click()
  expect(element.style.getPropertyValue('--xv-toast-swipe-x')).toBe('-110vw')
  await expect.poll(shown).toBe(0)
  expect(onPress).not.toHaveBeenCalled()
})
