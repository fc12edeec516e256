import { memo } from 'react'
import { expect, it, onTestFinished } from 'vitest'
import { render } from 'vitest-browser-react'
import { i18n } from '../text/i18n.ts'
import { msg, t } from '../text/t.ts'
import { AppProvider } from './AppProvider.tsx'

const CLOSE = msg('Close')
const Texts = memo(() => <p>{[t(CLOSE), t('Left in {language}', { language: 'English' })].join(', ')}</p>)

it('redraws even memoised texts in a new language, with English where a translation lacks', async () => {
  onTestFinished(() => i18n.activate('en'))
  const screen = await render(
    <AppProvider>
      <Texts />
    </AppProvider>,
  )
  await expect.element(screen.getByText('Close, Left in English')).toBeVisible()

  i18n.load('de', { yz7wBu: ['Schließen'] })
  i18n.activate('de')
  await expect.element(screen.getByText('Schließen, Left in English')).toBeVisible()
})
