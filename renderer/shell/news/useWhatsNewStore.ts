/*
 * Keeps the changelog and how much of it the user has seen. `loadChangelog` replaces the releases
 * with fetched ones and caches them, so that the next start has a list before the network answers.
 * The last release seen and the app version last acknowledged are tracked separately, and `mark`
 * updates both in storage and state. The selectors compare them with the releases and the app's
 * version to decide what is unseen and whether to announce it.
 */
import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import {
  readStoredFlag,
  readStoredJson,
  readStoredText,
  writeStoredFlag,
  writeStoredJson,
  writeStoredText,
} from '../../contracts/settings/storedValues.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { serviceUrls } from '../serviceUrls.ts'
import { type ChangelogRelease, compareVersions, parseChangelogDocument } from './changelog.ts'

const SEEN_KEY = 'quorvane-changelog-seen-version'
const ACKNOWLEDGED_KEY = 'quorvane-changelog-ack-version'
const HIDDEN_KEY = 'quorvane-whatsnew-hidden'
const CACHE_KEY = 'quorvane-changelog-cache'

type WhatsNewState = {
  releases: ChangelogRelease[]
  /** The newest release whose notes the user has seen. */
  lastSeenVersion: string | null
  /** The app's version when the user last looked at the release notes. */
  acknowledgedVersion: string | null
  whatsNewOpen: boolean
  whatsNewHidden: boolean
  /** Never rejects. After a failure, the old list stays. */
  loadChangelog: () => Promise<void>
  bootstrapSeenState: () => void
  openWhatsNew: () => void
  markCurrentSeen: () => void
  hideWhatsNew: () => void
  dismissWhatsNew: () => void
}

export const getAppVersion = (): string => readBridge()?.appVersion ?? '0.0.0'

export const useWhatsNewStore = create<WhatsNewState>()((set, get) => {
  // The load in progress, which concurrent callers share instead of fetching twice.
  let loading: Promise<void> | undefined
  function mark(lastSeenVersion: string | null, acknowledgedVersion: string) {
    // Null means that no release was ever marked, so there is nothing to store.
    if (lastSeenVersion !== null) writeStoredText(SEEN_KEY, lastSeenVersion)
    writeStoredText(ACKNOWLEDGED_KEY, acknowledgedVersion)
    set({ lastSeenVersion, acknowledgedVersion })
  }
  async function load() {
    const releases = await fetchReleases().catch(() => null)
    // Clearing this lets a later call fetch again, also after a failure. Because of the await
    // above, it happens after `loading` was assigned.
    loading = undefined
    if (!releases) return
    writeStoredJson(CACHE_KEY, { releases })
    set({ releases })
  }
  return {
    releases: parseChangelogDocument(readStoredJson(CACHE_KEY)) ?? [],
    lastSeenVersion: readStoredText(SEEN_KEY),
    acknowledgedVersion: readStoredText(ACKNOWLEDGED_KEY),
    whatsNewOpen: false,
    whatsNewHidden: readStoredFlag(HIDDEN_KEY, false),
    loadChangelog: () => (loading ??= load()),
    bootstrapSeenState() {
      const seen = readStoredText(SEEN_KEY)
      // No release is new in a fresh installation, so mark all of them as seen.
      if (seen === null) mark(getAppVersion(), getAppVersion())
      else if (readStoredText(ACKNOWLEDGED_KEY) === null) mark(seen, seen)
    },
    openWhatsNew() {
      void get().loadChangelog()
      set({ whatsNewOpen: true })
    },
    // With app 1.3.0, last seen 1.2.0 and releases 1.4.0, 1.3.0 and 1.2.5, this marks 1.3.0, and
    // 1.4.0 stays unseen. If no installed release is unseen, the last seen version is kept.
    markCurrentSeen: () =>
      mark(newestUnseenInstalled(get())?.version ?? get().lastSeenVersion, getAppVersion()),
    hideWhatsNew() {
      writeStoredFlag(HIDDEN_KEY, true)
      get().markCurrentSeen()
      set({ whatsNewHidden: true })
    },
    dismissWhatsNew() {
      get().hideWhatsNew()
      set({ whatsNewOpen: false })
    },
  }
})

/** Includes releases that are newer than this build. */
export function selectUnseenReleases({ releases, lastSeenVersion }: WhatsNewState): ChangelogRelease[] {
  return lastSeenVersion
    ? releases.filter(({ version }) => compareVersions(version, lastSeenVersion) > 0)
    : []
}

export function selectWhatsNewNotice(state: WhatsNewState): boolean {
  if (state.lastSeenVersion === null || state.acknowledgedVersion === null) return false
  // An update of the app is news even if no release describes it.
  return (
    compareVersions(getAppVersion(), state.acknowledgedVersion) > 0 ||
    newestUnseenInstalled(state) !== undefined
  )
}

/**
 * The selector builds a new array at each call. `useShallow` compares the elements, so that an
 * equal result doesn't look like a change.
 */
export const useUnseenReleases = () => useWhatsNewStore(useShallow(selectUnseenReleases))
export const useWhatsNewNotice = () => useWhatsNewStore(selectWhatsNewNotice)

function newestUnseenInstalled({ releases, lastSeenVersion }: WhatsNewState): ChangelogRelease | undefined {
  // The releases are sorted newest first, so this finds the newest one that isn't above the app's
  // version.
  const newest = releases.find(({ version }) => compareVersions(version, getAppVersion()) <= 0)
  return newest && (lastSeenVersion === null || compareVersions(newest.version, lastSeenVersion) > 0)
    ? newest
    : undefined
}

async function fetchReleases(): Promise<ChangelogRelease[] | null> {
  const { changelog } = serviceUrls()
  // A missing address, an error status and an invalid document all give null. A network failure
  // rejects, which `load` turns into null as well.
  const response = changelog ? await fetch(changelog) : undefined
  return response?.ok ? parseChangelogDocument(await response.json()) : null
}
