/*
 * Checks that activating another language updates texts cached by `memo` and `useTextMemo` without
 * remounting the component, which would lose its state.
 */
import { useState } from 'react'
import { expect, it, onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { i18n } from '../text/i18n.ts'
import { memo, useTextMemo } from '../text/memo.ts'
import { msg, t } from '../text/t.ts'
import { AppProvider } from './AppProvider.tsx'

const CLOSE = msg('Close')
const Texts = memo(function Texts() {
  const [draft, setDraft] = useState('')
  const close = useTextMemo(() => t(CLOSE), [])
  return (
    <label>
      {[close, t('Left in {language}', { language: 'English' })].join(', ')}
      <input value={draft} onChange={({ target }) => setDraft(target.value)} />
    </label>
  )
})

it('switches even memoized texts to the new language, and keeps typed text', async () => {
  // The active language is shared module state, so it is reset even if the test fails.
  onTestFinished(() => i18n.activate('en'))
  await render(
    <AppProvider>
      <Texts />
    </AppProvider>,
  )
  await page.getByLabelText('Close, Left in English').fill('half a prom')

  // The German catalog has a single entry, so the other text falls back to English in the label
  // expected below.
  i18n.load('de', { yz7wBu: ['Schließen'] })
  i18n.activate('de')
  await expect.element(page.getByLabelText('Schließen, Left in English')).toHaveValue('half a prom')
  expect(document.documentElement.lang).toBe('de')
})
