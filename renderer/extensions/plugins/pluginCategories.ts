/*
 * Maps the free category texts of plugins and catalogs to a fixed set of categories, and orders
 * rows by them. A text is normalized and looked up in a map built from the word lists. Callers
 * turn the result into group keys, and groupPluginRows turns those keys into labelled, sorted
 * sections.
 */
import { groupBy } from '../../contracts/helpers/groupBy.ts'
import type { PluginCatalog } from '../../contracts/records/extensions/plugin.ts'
import { type Message, msg, t } from '../../frame/text/t.ts'

/**
 * The words must be written in the form that normalizePluginCategoryText returns, in lower case
 * and with "and" for "&". Only the text being looked up is normalized, so any other spelling would
 * never match.
 */
type Category = { label: Message; words: readonly string[] }

/** The categories in display order, with the words that catalogs use for them. */
const CATEGORIES = {
  'developer-tools': {
    label: msg('Developer tools'),
    words: [
      'developer tools',
      'developer tool',
      'development',
      'dev tools',
      'devtool',
      'devtools',
      'engineering',
    ],
  },
  productivity: { label: msg('Productivity'), words: ['productivity'] },
  'data-analytics': {
    label: msg('Data and analytics'),
    words: ['data analytics', 'data and analytics', 'analytics', 'database', 'databases', 'data'],
  },
  monitoring: { label: msg('Monitoring'), words: ['monitoring', 'observability'] },
  security: { label: msg('Security'), words: ['security'] },
  design: { label: msg('Design'), words: ['design', 'design and creativity', 'creativity', 'creative'] },
  deployment: { label: msg('Deployment'), words: ['deployment', 'devops', 'infrastructure'] },
  communication: { label: msg('Communication'), words: ['communication', 'messaging'] },
  'learning-research': {
    label: msg('Learning and research'),
    words: [
      'learning',
      'learning and research',
      'education',
      'education and research',
      'research',
      'scientific research',
      'math',
      'mathematics',
    ],
  },
  finance: { label: msg('Finance'), words: ['finance', 'financial'] },
  automation: { label: msg('Automation'), words: ['automation'] },
  testing: { label: msg('Testing'), words: ['testing', 'test'] },
  location: { label: msg('Location and maps'), words: ['location', 'location and maps', 'maps'] },
  migration: { label: msg('Migration'), words: ['migration'] },
  'business-operations': {
    label: msg('Business and operations'),
    words: ['business and operations', 'business operations', 'business', 'operations'],
  },
} as const satisfies Record<string, Category>

export type PluginCategory = keyof typeof CATEGORIES | 'other'
/**
 * Object.keys returns these keys in the order in which they are written, so moving a category
 * above also moves its section in the list.
 */
export const PLUGIN_CATEGORIES = Object.keys(CATEGORIES) as Exclude<PluginCategory, 'other'>[]

/**
 * Must stay above the highest category index, now 14, and below OTHER_ORDER, or the three kinds of
 * group would mix.
 */
const SOURCE_ORDER = 100
const OTHER_ORDER = 200

/**
 * A word may belong to one category only. If two listed it, the later one would replace the
 * earlier in the map.
 */
const byWord = new Map(
  PLUGIN_CATEGORIES.flatMap((id) => CATEGORIES[id].words.map((word): [string, PluginCategory] => [word, id])),
)

/**
 * Turns "Data & Analytics" into "data and analytics", and "Dev-Tools" into "dev tools". The
 * ampersand must be replaced before the next step, which turns everything but letters and digits
 * into single spaces.
 */
export function normalizePluginCategoryText(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll('&', ' and ')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
}

/**
 * Returns undefined for missing or unknown text and never "other", so callers can try another
 * source before they fall back.
 */
export function pluginCategoryOf(text: string | undefined): PluginCategory | undefined {
  return text ? byWord.get(normalizePluginCategoryText(text)) : undefined
}

export function pluginCategoryLabel(id: PluginCategory): string {
  return id === 'other' ? t(msg('Other', 'plugins of no category')) : t(CATEGORIES[id].label)
}

export function pluginCategoryOrder(id: PluginCategory): number {
  return id === 'other' ? OTHER_ORDER : PLUGIN_CATEGORIES.indexOf(id)
}

/**
 * The prefix tells the two kinds apart and keeps a catalog whose id is "security" separate from
 * the category of that name.
 */
export type PluginGroupKey = `category:${PluginCategory}` | `source:${string}`
export type PluginRowGroup<Row> = { key: PluginGroupKey; label: string; rows: Row[] }

/**
 * Groups the rows: first by the known categories in their order, then by catalog for catalogs that use none
 * of them, then the rest.
 */
export function groupPluginRows<Row extends { group: PluginGroupKey }>(
  rows: readonly Row[],
  catalogs: readonly PluginCatalog[],
): PluginRowGroup<Row>[] {
  // Gives each group a pair to sort by: "security" gets [4, 0], the second catalog [100, 1] and
  // "other" [200, 0].
  const placed = [...groupBy(rows, ({ group }) => group)].map(([key, members]) => {
    if (key.startsWith('category:')) {
      const id = key.slice('category:'.length) as PluginCategory
      return { key, label: pluginCategoryLabel(id), rows: members, order: [pluginCategoryOrder(id), 0] }
    }
    // If the catalog isn't found, the position is -1. The label then falls back to that of
    // "other", and the sort position is raised to 0.
    const position = catalogs.findIndex(({ id }) => id === key.slice('source:'.length))
    const label = catalogs[position]?.name ?? pluginCategoryLabel('other')
    return { key, label, rows: members, order: [SOURCE_ORDER, Math.max(position, 0)] }
  })
  // Compares the first numbers, then the second, then the labels. The pair is removed afterwards,
  // because it isn't part of the returned group.
  return placed
    .toSorted(
      (a, b) => a.order[0]! - b.order[0]! || a.order[1]! - b.order[1]! || a.label.localeCompare(b.label),
    )
    .map(({ order: _order, ...group }) => group)
}
