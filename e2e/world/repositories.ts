import { mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { type Checkout, checkoutAt, type Place } from './place.ts'
import { DECOMPOSED, DELIVERIES, longLog, OVERVIEW, PAGE, PICTURE, ROUGH_FILES, TOOLS } from './roughFiles.ts'

/** Each project's repository, followed by the project's path inside it if that isn't the root. */
const PROJECTS = {
  bakery: ['bakery'],
  tides: ['tides'],
  handbook: ['handbook'],
  'web shop': ['mill', 'apps/web shop'],
  'orders (old)': ['orders (old)'],
} as const
export type ProjectName = keyof typeof PROJECTS
export const PROJECT_NAMES = Object.keys(PROJECTS) as ProjectName[]

export const projectPath = ({ home }: Place, name: ProjectName) => join(home, 'code', ...PROJECTS[name])
export const repositoryPath = ({ home }: Place, name: ProjectName) => join(home, 'code', PROJECTS[name][0])
/**
 * Projects that nobody has worked on for a long time. They only make the lists of projects long. None is a
 * repository, because the host watches each one, and would start Git for all of them in each test.
 */
const OLD_PROJECTS = Array.from({ length: 25 }, (_, index) => `website-of-${2000 + index}`)
export const oldProjectPaths = ({ home }: Place) =>
  OLD_PROJECTS.map((name) => join(home, 'code', 'old', name))

const SUBMODULE = 'apps/web shop/vendor/scales'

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
  makeMill(place)
  makeOrders(place)
  makeWarehouse(place)
  makeOldProjects(place)
}

/** Git files that contain absolute paths, which must be replaced in a copy. */
export const filesWithPaths = (place: Place) => [
  ...PROJECT_NAMES.map((name) => join(repositoryPath(place, name), '.git', 'config')),
  join(repositoryPath(place, 'web shop'), '.git', 'modules', SUBMODULE, 'config'),
  join(projectPath(place, 'bakery'), '.git', 'worktrees', WORKTREE_BRANCH, 'gitdir'),
  join(worktreePath(place), '.git'),
]

/**
 * Makes a repository that is one commit ahead of its remote, with changes of every kind, a second branch and
 * a worktree.
 */
function makeBakery(place: Place): void {
  const bakery = init(place, 'bakery')
  bakery.write({ ...ROUGH_FILES, ...TOOLS, 'logs/orders.log': longLog() })
  symlinkSync('../README.md', join(bakery.path, 'docs/start.md'))
  symlinkSync('../handbook', join(bakery.path, 'handbook'))
  bakery.commit('Take orders for bread', {
    '.gitignore': 'node_modules/\n.env\n*.log\n',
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
  addOldBranches(bakery)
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
    'src/pages/[id].tsx': PAGE.replace('Array<T>', 'readonly T[]'),
    'docs/Überblick.md': `${OVERVIEW}| Dinkel | 斯佩尔特 | الحنطة |\n`,
    [DECOMPOSED]: '# Gebäck für Gäste\n\nBrezel, Hörnchen, Mandelbögen.\n',
    'docs/deliveries.csv': DELIVERIES.replace('7', '9'),
    'public/copy (1).png': PICTURE,
    '.env': 'SHOP_PORT=3000\n',
  })
  rmSync(join(bakery.path, 'src/legacyPrices.ts'))
}

/** Adds sixty branches, as after some years of work: all on the remote, and twelve of them also here. */
function addOldBranches(bakery: Checkout): void {
  const names = ['feature/order-total', 'fix/umlauts-in-receipts', 'robin/another-oven'].flatMap((topic) =>
    Array.from({ length: 20 }, (_, number) => `${topic}-${number + 1}`),
  )
  bakery.git('push', '--quiet', 'origin', ...names.map((name) => `main:refs/heads/${name}`))
  for (const name of names.slice(0, 12)) bakery.git('branch', '--quiet', name, `origin/${name}`)
  // Stores all of them in one file, which is faster to copy.
  bakery.git('pack-refs', '--all')
  bakery.git('--git-dir', bakery.git('remote', 'get-url', 'origin').trim(), 'pack-refs', '--all')
}

/** Makes a repository without changes that is one commit behind its remote. */
function makeTides(place: Place): void {
  const tides = init(place, 'tides')
  tides.commit('Predict the next high water', {
    'README.md': '# Tides\n\nPredicts high water from the last one that was measured.\n',
    'tides/predict.py': PREDICT,
  })
  tides.commit('List the harbours', { 'harbours.csv': 'name,offset_minutes\nNorth Quay,0\nOld Ferry,35\n' })
  publish(place, tides, 'tides')
  tides.git('reset', '--hard', 'HEAD~')
  // Delete git's record that the last commit was pushed from here, and fetch the commit like somebody else's.
  // Otherwise, the branch would count as rewritten once a test commits to it.
  tides.git('update-ref', '-d', 'refs/remotes/origin/main')
  tides.git('fetch', '--quiet')
}

/** Makes a project in a folder of a bigger repository, with a submodule. */
function makeMill(place: Place): void {
  const scales = startRepository(place, remotePath(place, 'scales'))
  scales.commit('Weigh loaves', { 'scales.c': 'int weigh(char **loaves);\n' })

  const mill = init(place, 'web shop')
  mill.write({
    'README.md': '# Mill\n\nEverything around the flour, in one repository.\n',
    'packages/flour/index.js': "export const FLOURS = ['rye', 'spelt']\n",
    'apps/web shop/README.md': `# Web shop\n\n![Bread](public/bread%20(1).png)\n\nStart with [the page](src/[id].tsx).\n`,
    'apps/web shop/src/[id].tsx': PAGE,
    'apps/web shop/public/bread (1).png': PICTURE,
  })
  // Use a relative path, which stays valid in copies of the test data.
  const from = join('..', '..', '..', 'remotes', 'scales')
  mill.git('-c', 'protocol.file.allow=always', 'submodule', 'add', from, SUBMODULE)
  mill.commit('Start the mill')
  mill.write({
    'apps/web shop/src/[id].tsx': PAGE.replace('Product #', 'Bread #'),
    'packages/flour/index.js': "export const FLOURS = ['rye', 'spelt', 'oats']\n",
  })
}

/** Makes a repository in the middle of a rebase, which was stopped by a conflict. */
function makeOrders(place: Place): void {
  const orders = init(place, 'orders (old)')
  const prices = (rye: string) => ({ 'price list.csv': `bread;price\nrye;${rye}\nspelt;4,80\n` })
  orders.commit('List the prices', prices('4,20'))
  orders.git('switch', '--create', 'feature/spring-prices')
  orders.commit('Note the season', { NOTES: 'Spring\n' })
  orders.commit('Spring prices', prices('4,50'))
  orders.commit('Close in August', { NOTES: 'Spring\nClosed in August\n' })
  orders.git('switch', 'main')
  orders.commit('Cheaper rye', prices('3,90'))
  orders.git('switch', 'feature/spring-prices')
  try {
    orders.git('rebase', 'main')
  } catch {
    // Expected: `git rebase` stops because of the conflict.
  }
}

function makeOldProjects(place: Place): void {
  for (const path of oldProjectPaths(place))
    checkoutAt(place, path).write({ 'index.html': '<h1>Old bread</h1>' })
}

/** Makes a repository of three thousand small files. Only tests that call `addWarehouse` check them out. */
function makeWarehouse(place: Place): void {
  const warehouse = startRepository(place, join(place.folder, 'warehouse'))
  const shelf = (number: number) => `shelves/${String(number % 60).padStart(2, '0')}`
  warehouse.commit(
    'Count the stock',
    Object.fromEntries(
      Array.from({ length: 3000 }, (_, number) => [
        `${shelf(number)}/box ${number}.json`,
        `{ "box": ${number}, "loaves": ${(number * 7) % 40} }\n`,
      ]),
    ),
  )
  warehouse.git('clone', '--bare', '--no-local', '--template=', '.', remotePath(place, 'warehouse.git'))
  rmSync(warehouse.path, { recursive: true })
}

const remotePath = ({ folder }: Place, name: string) => join(folder, 'remotes', name)

function startRepository(place: Place, path: string): Checkout {
  const checkout = checkoutAt(place, path)
  mkdirSync(checkout.path, { recursive: true })
  checkout.git('init', '--template=')
  return checkout
}

const init = (place: Place, name: ProjectName) => startRepository(place, repositoryPath(place, name))

function publish(place: Place, checkout: Checkout, name: ProjectName): void {
  const remote = remotePath(place, `${name}.git`)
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
