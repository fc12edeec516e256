import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { type Checkout, checkoutAt, type Place } from './place.ts'

export const PROJECT_NAMES = ['bakery', 'tides', 'handbook'] as const
export type ProjectName = (typeof PROJECT_NAMES)[number]

export const projectPath = ({ home }: Place, name: ProjectName) => join(home, 'code', name)

export const WORKTREE_BRANCH = 'gift-cards'
export const worktreePath = ({ home }: Place) =>
  join(home, '.quorvane', 'worktrees', 'bakery', WORKTREE_BRANCH)

export function makeRepositories(place: Place): void {
  checkoutAt(place, place.home).write({
    '.gitconfig': '[user]\nname = Robin Baker\nemail = robin@example.com\n[init]\ndefaultBranch = main\n',
  })
  makeBakery(place)
  makeTides(place)
  init(place, 'handbook').commit('Start the handbook', {
    'README.md': '# Handbook\n\nHow we work, in as few words as we can.\n\n- [Releases](releases.md)\n',
    'releases.md': '# Releases\n\n1. Run the tests.\n2. Tag the commit.\n3. Tell the shop before it opens.\n',
  })
}

/** One commit ahead of its remote, with changes of every kind, a second branch and a worktree. */
function makeBakery(place: Place): void {
  const bakery = init(place, 'bakery')
  bakery.commit('Take orders for bread', {
    '.gitignore': 'node_modules/\n.env\n',
    'README.md':
      '# Bakery\n\nThe web shop of a small bakery: order today, pick up tomorrow.\n\n```sh\nnpm test\n```\n',
    'package.json': `${JSON.stringify({ name: 'bakery', type: 'module', scripts: { test: 'node --test' } }, null, 2)}\n`,
    'src/cart.ts': CART,
    'src/products.ts': PRODUCTS,
    'src/legacyPrices.ts': 'export const PRICES = { rye: 4.2, baguette: 2.6 }\n',
    'public/shop.css':
      '.product {\n  display: grid;\n  gap: 0.5rem;\n}\n\n.price {\n  font-weight: 600;\n}\n',
  })
  bakery.git('branch', 'fix/rounding')
  publish(place, bakery, 'bakery')
  bakery.commit('Tell the opening hours', {
    'docs/hours.md': '# Opening hours\n\nTuesday to Saturday, 7 to 13.\n',
  })

  bakery.git('worktree', 'add', '-b', WORKTREE_BRANCH, worktreePath(place))
  const worktree = checkoutAt(place, worktreePath(place))
  worktree.commit('Add gift cards', {
    'src/giftCard.ts': 'export type GiftCard = { code: string; cents: number }\n',
  })
  worktree.write({ 'docs/gift-cards.md': '# Gift cards\n\nA card is good for three years.\n' })

  bakery.write({ 'src/products.ts': PRODUCTS.replace('cents: 420', 'cents: 450') })
  bakery.git('add', '--all')
  bakery.write({
    'src/cart.ts': `import { discountFor } from './discounts.ts'\n${CART.replace('return sum', 'return sum - discountFor(sum)')}`,
    'src/discounts.ts': DISCOUNTS,
    '.env': 'SHOP_PORT=3000\n',
  })
  rmSync(join(bakery.path, 'src/legacyPrices.ts'))
}

/** Clean, and one commit behind its remote. */
function makeTides(place: Place): void {
  const tides = init(place, 'tides')
  tides.commit('Predict the next high water', {
    'README.md': '# Tides\n\nPredicts high water from the last one that was measured.\n',
    'tides/predict.py': PREDICT,
  })
  tides.commit('List the harbours', { 'harbours.csv': 'name,offset_minutes\nNorth Quay,0\nOld Ferry,35\n' })
  publish(place, tides, 'tides')
  tides.git('reset', '--hard', 'HEAD~')
}

function init(place: Place, name: ProjectName): Checkout {
  const checkout = checkoutAt(place, projectPath(place, name))
  mkdirSync(checkout.path, { recursive: true })
  checkout.git('init', '--template=')
  return checkout
}

function publish({ folder }: Place, checkout: Checkout, name: ProjectName): void {
  const remote = join(folder, 'remotes', `${name}.git`)
  checkout.git('init', '--bare', '--template=', remote)
  checkout.git('remote', 'add', 'origin', remote)
  checkout.git('push', '--all', '--set-upstream', 'origin')
  checkout.git('remote', 'set-head', 'origin', 'main')
}

const CART = `import type { Product } from './products.ts'

export type Line = { product: Product; count: number }

export function addToCart(lines: Line[], product: Product): Line[] {
  const known = lines.find((line) => line.product.id === product.id)
  if (!known) return [...lines, { product, count: 1 }]
  return lines.map((line) => (line === known ? { ...line, count: line.count + 1 } : line))
}

/** In cents. */
export function total(lines: Line[]): number {
  const sum = lines.reduce((cents, line) => cents + line.product.cents * line.count, 0)
  return sum
}
`

const PRODUCTS = `export type Product = { id: string; name: string; cents: number }

export const PRODUCTS: Product[] = [
  { id: 'rye', name: 'Rye sourdough', cents: 420 },
  { id: 'baguette', name: 'Baguette', cents: 260 },
  { id: 'bun', name: 'Cinnamon bun', cents: 310 },
]
`

const DISCOUNTS = `/** A tenth off large orders. */
export function discountFor(cents: number): number {
  return cents >= 3000 ? Math.round(cents / 10) : 0
}
`

const PREDICT = `from datetime import datetime, timedelta

PERIOD = timedelta(hours=12, minutes=25)


def next_high_water(measured: datetime, now: datetime) -> datetime:
    passed = (now - measured) // PERIOD
    return measured + (passed + 1) * PERIOD
`
