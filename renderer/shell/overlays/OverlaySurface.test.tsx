import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { dismissAll } from './dismissAll.ts'
import { OverlaySurface } from './OverlaySurface.tsx'

function Screens({ onExited }: { onExited: (name: string) => void }) {
  const [open, setOpen] = useState(['review'])
  const close = (name: string) => {
    onExited(name)
    setOpen((names) => names.filter((other) => other !== name))
  }
  return ['settings', 'review'].map((name) => (
    <OverlaySurface key={name} open={open.includes(name)} onExited={() => close(name)}>
      <button onClick={() => setOpen(['review', 'settings'])}>{name}</button>
    </OverlaySurface>
  ))
}

it('what opens later covers the rest, and a dismissal closes each surface once', async () => {
  const onExited = vi.fn()
  const screen = await render(<Screens onExited={onExited} />)
  await screen.getByText('review').click()
  await expect
    .poll(() => document.querySelector('[data-overlay-surface]:not([inert])')?.textContent)
    .toBe('settings')
  await expect.poll(() => document.activeElement?.textContent).toBe('settings')

  dismissAll()
  await expect.poll(() => onExited.mock.calls.flat().sort()).toEqual(['review', 'settings'])
  await expect.poll(() => document.querySelector('[data-overlay-surface]')).toBeNull()
  expect(onExited).toHaveBeenCalledTimes(2)
})
