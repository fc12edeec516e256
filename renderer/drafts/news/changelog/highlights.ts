import { CHANGE_KIND_ORDER, type ChangelogRelease, compareVersions } from '../../../shell/news/changelog.ts'
import type { HighlightHistory } from '../useNewsLineStore.ts'

/** A change in a recent release. */
export type ChangelogHighlight = {
  id: string
  version: string
  change: ChangelogRelease['changes'][number]
  /** The position of this change among those of its release, starting at 1. */
  position: number
  total: number
}

const NEWEST_RELEASES = 3
const MOST_SHOWINGS = 2

/** Returns the changes of the latest releases, up to the version of this build. */
export function buildChangelogHighlights(
  releases: readonly ChangelogRelease[],
  appVersion: string,
): ChangelogHighlight[] {
  return releases
    .filter(({ version }) => compareVersions(version, appVersion) <= 0)
    .toSorted((a, b) => compareVersions(b.version, a.version))
    .slice(0, NEWEST_RELEASES)
    .flatMap(({ version, changes }) =>
      changes.map((change, index) => ({
        id: `${version}:${hashText(`${change.label ?? ''}\0${change.text}`)}`,
        version,
        change,
        position: index + 1,
        total: changes.length,
      })),
    )
}

/**
 * Returns the changes to show: the least shown first, then those of the newest release, then by kind of
 * change.
 */
export function selectHighlights(
  highlights: readonly ChangelogHighlight[],
  { shown, retired }: HighlightHistory,
  random: () => number,
): ChangelogHighlight[] {
  const timesShown = ({ id }: ChangelogHighlight) => shown[id] ?? 0
  return highlights
    .filter((highlight) => !retired.includes(highlight.id) && timesShown(highlight) < MOST_SHOWINGS)
    .map((highlight) => ({ highlight, tie: random() }))
    .sort(
      (a, b) =>
        timesShown(a.highlight) - timesShown(b.highlight) ||
        compareVersions(b.highlight.version, a.highlight.version) ||
        kindRank(a.highlight) - kindRank(b.highlight) ||
        a.tie - b.tie,
    )
    .map(({ highlight }) => highlight)
}

const kindRank = ({ change }: ChangelogHighlight) => CHANGE_KIND_ORDER.indexOf(change.kind)

/**
 * Returns the FNV-1a hash of a text. It identifies a change in the release notes, so that a change whose text
 * was edited counts as a new one.
 */
function hashText(text: string): string {
  let hash = 2166136261
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16777619) >>> 0
  }
  return hash.toString(36)
}
