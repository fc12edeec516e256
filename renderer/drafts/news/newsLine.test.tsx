/*
 * Renders the news line in a browser with a single release change, and checks that Escape closes
 * the card with its details and that this retires the change in the highlight history.
 */
import { expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { page, userEvent } from 'vitest/browser'
import { useWhatsNewStore } from '../../shell/news/useWhatsNewStore.ts'
import { NewsLine } from './NewsLine.tsx'
import { useNewsLineStore } from './useNewsLineStore.ts'

it('Escape closes the details of a news item, even right after opening them', async () => {
  const change = { kind: 'fixed', text: 'The terminal keeps its last lines.' } as const
  const release = { version: '0.0.0', date: '2026-01-01', title: 'First', summary: '', changes: [change] }
  useWhatsNewStore.setState({ releases: [release] })
  useNewsLineStore.setState({ highlightHistory: { shown: {}, retired: [] } })
  await render(<NewsLine />)
  const details = page.getByRole('button', { name: 'Details' })
  const next = page.getByRole('button', { name: 'Next item' })
  // Which item comes first isn't fixed, so this moves on until one with details is on screen.
  // `query()` returns null when nothing matches, instead of waiting.
  while (details.query() === null) await next.click()
  await details.click()
  const card = page.getByRole('group', { name: 'Change in 0.0.0' })
  await expect.element(card).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(card).not.toBeInTheDocument()
  expect(useNewsLineStore.getState().highlightHistory.retired).toHaveLength(1)
})
