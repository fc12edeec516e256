/*
 * Sets up a fake GitHub for a test and fills it with pull requests. `installForge` starts it,
 * sends the remotes of two projects through web addresses, and registers the result under the
 * folder of the place, where `forgeOf` finds it later in the same process. The pull requests cover
 * different situations: one with a discussion, an approval and a failing job, one whose jobs all
 * pass, a draft, and one with a very long title.
 */
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Forge, startForge } from '../../host/testing/forge/startForge.ts'
import type { ForgeRepository } from '../../host/testing/forge/repository.ts'
import { checkoutAt, type Place } from './place.ts'
import { projectPath } from './repositories.ts'
import { addRoughPullRequest } from './roughPullRequest.ts'

export type WorldForge = Forge & { bakery: ForgeRepository; tides: ForgeRepository }

/**
 * Keyed by the folder of the place, so several places in one process keep their forges apart.
 */
const forges = new Map<string, WorldForge>()

/** The fake GitHub that `installForge` has added to the test data. */
export function forgeOf({ folder }: Pick<Place, 'folder'>): WorldForge {
  const forge = forges.get(folder)
  if (!forge) throw new Error('Give installForge as the option `prepare`.')
  return forge
}

/**
 * Puts the remotes of bakery and tides on a fake GitHub, as `team/bakery` and `team/tides`, with pull
 * requests in many states and `gh` signed in as robin. Use it as the option `prepare`.
 */
export async function installForge(place: Place): Promise<WorldForge> {
  const forge = await startForge({ folder: place.folder, bin: place.bin })
  forge.signIn()
  forge.people.push(
    { login: 'grace', name: 'Grace Miller' },
    { login: 'linus-of-the-harbour', name: 'Linus Ferry' },
    { login: 'team/shopkeepers', name: 'Shopkeepers', isTeam: true },
  )
  const remotes = join(place.folder, 'remotes')
  // Git maps the web address to the folder, so the product only ever sees the web address.
  const redirect = `[url "${remotes}/"]\n\tinsteadOf = https://github.com/team/\n`
  // Appending keeps the Git settings that the file already has.
  appendFileSync(join(place.home, '.gitconfig'), redirect)
  const serve = (name: 'bakery' | 'tides') => {
    const checkout = checkoutAt(place, projectPath(place, name))
    checkout.git('remote', 'set-url', 'origin', `https://github.com/team/${name}.git`)
    const repository = forge.serve(name, join(remotes, `${name}.git`))
    repository.labels.push(
      { id: `L_${name}_1`, name: 'bug', color: 'd73a4a', description: "Something isn't working" },
      { id: `L_${name}_2`, name: 'needs review', color: 'fbca04' },
      { id: `L_${name}_3`, name: 'shop', color: '0e8a16', description: 'What customers see' },
    )
    return repository
  }
  const world = { ...forge, bakery: serve('bakery'), tides: serve('tides') }
  forges.set(place.folder, world)
  addPullRequests(world)
  addRoughPullRequest(world.bakery)
  return world
}

function addPullRequests({ bakery, tides }: WorldForge): void {
  // Times count back from now, so the ages that the product shows stay the same on any day:
  // `ago(50)` is two days and two hours ago.
  const ago = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString()

  const files = { 'src/pickUp.ts': PICK_UP, 'public/shop.css': SHOP_CSS }
  bakery.commit('pick-up-times', 'Offer times to pick up an order', files, 'Grace Miller')
  // The second commit writes the whole file again with one more export at its end. The branch thus
  // has two commits, and earlier lines keep their numbers.
  const lastOrder = { 'src/pickUp.ts': `${PICK_UP}\nexport const LAST_ORDER = '12:30'\n` }
  bakery.commit('pick-up-times', 'Tell the last order of the day', lastOrder, 'Grace Miller')
  const pickUp = bakery.open({
    title: 'Let customers choose when to pick up',
    body: 'Orders now carry a **pick-up time**, in steps of a quarter of an hour.\n\n- [x] Choose a time\n- [ ] Remind by mail\n\nCloses the oldest wish we have.',
    head: 'pick-up-times',
    author: 'grace',
    createdAt: ago(50),
    updatedAt: ago(2),
    labels: ['shop', 'needs review'],
    requested: ['robin'],
    reactions: [{ content: 'HEART', by: ['linus-of-the-harbour', 'robin'] }],
  })
  pickUp.comments.push({
    id: bakery.nextId('C'),
    author: 'linus-of-the-harbour',
    body: 'Works on my phone. Could the first time be *an hour* from now?',
    createdAt: ago(30),
    reactions: [{ content: 'THUMBS_UP', by: ['grace'] }],
  })
  pickUp.comments.push({
    id: bakery.nextId('C'),
    author: 'robin',
    body: 'Good idea, I will look at it today.',
    createdAt: ago(28),
    reactions: [],
  })
  pickUp.threads.push({
    id: bakery.nextId('T'),
    path: 'src/pickUp.ts',
    line: 5,
    side: 'RIGHT',
    isResolved: false,
    isOutdated: false,
    comments: [
      {
        id: bakery.nextId('C'),
        author: 'linus-of-the-harbour',
        body: 'What happens on a Sunday?',
        createdAt: ago(26),
        reactions: [],
      },
    ],
  })
  pickUp.reviews.push({
    id: bakery.nextId('RV'),
    author: 'linus-of-the-harbour',
    state: 'APPROVED',
    body: 'Reads well.',
    submittedAt: ago(25),
  })
  // `note` gives back the event it has added, and the actor and time are then set on it. The label
  // came an hour after the opening, the request for a review another hour later.
  Object.assign(bakery.note(pickUp, 'LabeledEvent', { label: 'shop' }), {
    actor: 'grace',
    createdAt: ago(49),
  })
  Object.assign(bakery.note(pickUp, 'ReviewRequestedEvent', { requestedReviewer: 'robin' }), {
    actor: 'grace',
    createdAt: ago(48),
  })
  // Set again after the comments and events, so the pull request counts as updated two hours ago
  // whatever they did to the date.
  pickUp.updatedAt = ago(2)
  // One job passes and one fails within the same run, while the separate Lint run passes.
  bakery.run('pick-up-times', 'Tests', { unit: 'success', browser: 'failure' })
  bakery.run('pick-up-times', 'Lint', { lint: 'success' })

  bakery.commit('fewer-fonts', 'Load one font less', { 'public/fonts.css': FONTS_CSS })
  bakery.open({
    title: 'Load one font less',
    head: 'fewer-fonts',
    createdAt: ago(5),
    updatedAt: ago(4),
    labels: ['shop'],
  })
  bakery.run('fewer-fonts', 'Tests', { unit: 'success', browser: 'success' })

  // This branch gets no run at all, so its draft has no checks to show.
  bakery.commit('loyalty', 'Start a loyalty card', { 'src/loyalty.ts': 'export const STAMPS = 10\n' })
  bakery.open({
    title: 'Loyalty cards',
    head: 'loyalty',
    isDraft: true,
    createdAt: ago(90),
    updatedAt: ago(80),
  })

  const wind = { 'tides/wind.py': 'PUSH_PER_KNOT = 0.4  # centimetres\n' }
  tides.commit('wind', 'Account for the wind', wind, 'Linus Ferry')
  tides.open({
    title: 'Account for the wind when predicting the height of spring tides in narrow harbours',
    head: 'wind',
    author: 'linus-of-the-harbour',
    createdAt: ago(200),
    updatedAt: ago(150),
  })
  // With `null` the job has neither succeeded nor failed.
  tides.run('wind', 'Tests', { unit: null })
}

/**
 * Backticks and `${` are escaped, so they end up in the file as they are instead of being
 * evaluated here. The 24 quarters start at 7:00, and the last is 420 + 23 × 15 = 765 minutes, or
 * 12:45.
 */
const PICK_UP = `export type PickUp = { day: string; time: string }

/** Every quarter of an hour while the shop is open. */
export function pickUpTimes(day: Date): string[] {
  if (day.getDay() < 2) return []
  const quarters = Array.from({ length: 24 }, (_, index) => 7 * 60 + index * 15)
  return quarters.map((minute) => \`\${Math.floor(minute / 60)}:\${String(minute % 60).padStart(2, '0')}\`)
}
`

const SHOP_CSS = `.product {
  display: grid;
  gap: 0.75rem;
}

.price {
  font-weight: 600;
}

.pick-up {
  display: flex;
}
`

const FONTS_CSS = `body {
  font-family: system-ui, sans-serif;
}
`
