/*
 * Filters the marketplace's skills by source and official status, sorts them and cuts the result
 * to a fixed number of rows. The cut comes last, so it keeps the first rows of the chosen order.
 */
import type { MarketplaceSkill } from '../../../contracts/records/extensions/skill.ts'

export type MarketplaceSort = 'rank' | 'installs' | 'trending' | 'name'
export const ALL_SOURCES = 'all'
/** The maximum number of rows. Users who need more can narrow the search. */
const MAX_ROWS = 200

/**
 * A skill without an install count falls back to its stars, but a count of 0 stays 0 even with 50
 * stars.
 */
export const popularity = ({ installs, stars }: MarketplaceSkill) => installs ?? stars ?? 0
export const trend = ({ weeklyInstalls = 0 }: MarketplaceSkill) => weeklyInstalls

export function listMarketplaceSkills(
  skills: readonly MarketplaceSkill[],
  { source, officialOnly, sort }: { source: string; officialOnly: boolean; sort: MarketplaceSort },
): MarketplaceSkill[] {
  return skills
    .filter(
      (skill) => (source === ALL_SOURCES || skill.source === source) && (!officialOnly || skill.official),
    )
    .toSorted(ORDERS[sort])
    .slice(0, MAX_ROWS)
}

const ORDERS: Record<MarketplaceSort, (a: MarketplaceSkill, b: MarketplaceSkill) => number> = {
  rank: (a, b) => a.rank - b.rank,
  installs: (a, b) => popularity(b) - popularity(a),
  trending: (a, b) => trend(b) - trend(a),
  name: (a, b) => a.name.localeCompare(b.name),
}
