import { expect, it, onTestFinished } from 'vitest'
import { startQuorvane } from './startQuorvane.ts'
import { emptyPlace, removePlace } from './world/place.ts'

/* Journeys run on a build of their own, so the user's way to a running product is tried here. */

it('builds what is missing and serves the client at the link that it prints', async () => {
  const place = emptyPlace()
  onTestFinished(() => removePlace(place))
  const { pairingLink, stop } = await startQuorvane(place.dataDir)
  onTestFinished(stop)
  const page = await (await fetch(pairingLink)).text()
  const [, script = 'none'] = /<script type="module"[^>]* src="(.+?)"/.exec(page) ?? []
  expect((await fetch(new URL(script, pairingLink))).headers.get('content-type')).toContain('javascript')
})
