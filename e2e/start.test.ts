/*
 * Checks two ways of starting, from the checkout and from an installed package. Both end in the
 * same check, which follows the printed link to the page and then fetches the page's module
 * script.
 */
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import crossSpawn from 'cross-spawn'
import { expect, it, onTestFinished } from 'vitest'
import { startQuorvane } from './startQuorvane.ts'
import { emptyPlace, removePlace, type Place } from './world/place.ts'

/* Starts the product the way that users do. The other end-to-end tests use a build of their own. */

const root = fileURLToPath(new URL('..', import.meta.url))

/**
 * Fails the test with npm's own error output unless the status is 0.
 */
function npm(...args: string[]): string {
  const { status, stdout, stderr } = crossSpawn.sync('npm', args, { cwd: root, encoding: 'utf8' })
  expect(status, stderr).toBe(0)
  return stdout.trim()
}

async function servesClient(place: Place, start?: string): Promise<void> {
  const { pairingLink, stop } = await startQuorvane(place.dataDir, start)
  onTestFinished(stop)
  const page = await (await fetch(pairingLink)).text()
  // A page without a module script yields 'none', so the content type below decides instead of an
  // exception here.
  const [, script = 'none'] = /<script type="module"[^>]* src="(.+?)"/.exec(page) ?? []
  expect((await fetch(new URL(script, pairingLink))).headers.get('content-type')).toContain('javascript')
}

it('starting from source builds the client, and serves it at the printed link', async () => {
  const place = emptyPlace()
  // Vitest runs these callbacks in reverse order, so the program registered later stops before its
  // folder is removed.
  onTestFinished(() => removePlace(place))
  await servesClient(place)
})

it('the npm package runs with only its declared dependencies', async () => {
  const place = emptyPlace()
  onTestFinished(() => removePlace(place))
  // The packed file's name is the last line of the output, which `npm` has already trimmed.
  const file = npm('run', 'pack', '--silent').split('\n').at(-1)!
  npm('install', join(root, 'dist', file), '--prefix', place.folder, '--prefer-offline', '--no-audit')
  await servesClient(place, join(place.folder, 'node_modules', 'quorvane', 'quorvane.cjs'))
})
