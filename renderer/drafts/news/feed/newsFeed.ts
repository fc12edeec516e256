import * as z from 'zod'
import { flag, text } from '../../../contracts/kit.ts'
import { parseUrl } from '../../../contracts/helpers/parseUrl.ts'
import { isFeatureUsageKey } from '../../../frame/telemetry/featureUsageKeys.ts'
import { compareVersions } from '../../../shell/news/changelog.ts'
import { serviceUrls } from '../../../shell/serviceUrls.ts'

const MAX_ITEMS = 50

/** The texts by locale code in lower case. Always includes English. */
export type LocalizedText = Readonly<Record<string, string>>

/**
 * Parses a text in several languages. Drops texts that are empty or too long. An English text is required,
 * because it is the fallback for all other languages.
 */
const localizedText = (maxLength: number) =>
  z.record(text, text).transform((texts, context): LocalizedText => {
    const kept = Object.entries(texts)
      .map(([locale, value]) => [locale.toLowerCase(), cleanText(value)] as const)
      .filter(([, value]) => value !== '' && value.length <= maxLength)
    const cleaned = Object.fromEntries(kept)
    if (!cleaned.en) context.addIssue({ code: 'custom', message: 'needs an English text' })
    return cleaned
  })

const cleanText = (value: string) =>
  value
    .replace(/\p{Cc}/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim()

const date = text.refine((value) => !Number.isNaN(Date.parse(value)))
const version = z.string().regex(/^\d+(\.\d+)*$/)
const feature = z.string().refine(isFeatureUsageKey)

const ActionSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('url'),
    url: text.refine(isNewsLinkAllowed),
    label: localizedText(32).optional(),
  }),
  z.object({ type: z.literal('feature'), feature }),
  z.strictObject({ type: z.literal('whats-new') }),
])

const NewsFeedItemSchema = z
  .object({
    id: z.string().regex(/^[a-z0-9][a-z0-9-]{1,63}$/),
    kind: z.enum(['announcement', 'community']),
    text: localizedText(140).optional(),
    template: z
      .object({
        name: z.enum(['github-stars-milestone', 'good-first-issues']),
        count: z.int().positive(),
      })
      .optional(),
    action: ActionSchema.optional(),
    start: date.optional(),
    end: date.optional(),
    minAppVersion: version.optional(),
    maxAppVersion: version.optional(),
    platforms: z.array(z.enum(['darwin', 'win32', 'linux', 'web', 'ios'])).optional(),
    unlessUsed: z.array(text).optional(),
    onlyIfUsed: z.array(text).optional(),
    weight: z.int().min(1).max(5).optional(),
  })
  .refine((item) => (item.text === undefined) !== (item.template === undefined), 'needs a text or a template')
export type NewsFeedItem = z.infer<typeof NewsFeedItemSchema>

const EnvelopeSchema = z.object({
  version: z.literal(1),
  paused: flag.optional(),
  items: z.array(z.unknown()),
})

export type NewsFeed = { paused: boolean; items: readonly NewsFeedItem[] }

/** Parses the news feed. Returns undefined if its format isn't supported. Invalid items are skipped. */
export function parseNewsFeed(document: unknown): NewsFeed | undefined {
  const envelope = EnvelopeSchema.safeParse(document).data
  if (!envelope) return undefined
  const items = new Map<string, NewsFeedItem>()
  for (const entry of envelope.items.slice(0, MAX_ITEMS)) {
    const item = NewsFeedItemSchema.safeParse(entry).data
    if (item && !items.has(item.id)) items.set(item.id, item)
  }
  return { paused: envelope.paused === true, items: [...items.values()] }
}

/**
 * Whether a link in the news is allowed: only to the product's website, to the site that has its profile, and
 * to its account on the code forge.
 */
export function isNewsLinkAllowed(link: string): boolean {
  const url = parseUrl(link)
  if (url?.protocol !== 'https:' || url.username || url.password) return false
  const { website, productProfile, repository } = serviceUrls()
  const hostOf = (address: string | undefined) => parseUrl(address ?? '')?.hostname
  const site = hostOf(website)?.replace(/^www\./, '')
  if (site && (url.hostname === site || url.hostname === `www.${site}`)) return true
  const forge = parseUrl(repository ?? '')
  if (forge && url.hostname === forge.hostname) {
    const [, owner = ''] = forge.pathname.split('/')
    return owner !== '' && url.pathname.toLowerCase().startsWith(`/${owner.toLowerCase()}/`)
  }
  return url.hostname === hostOf(productProfile)
}

export function pickLocalizedText(texts: LocalizedText, locale: string): string {
  const wanted = locale.toLowerCase()
  const language = (code: string) => code.split('-', 1)[0]
  const related = Object.keys(texts).find((code) => language(code) === language(wanted))
  return texts[wanted] ?? texts[related ?? 'en'] ?? ''
}

export type FeedContext = {
  now: number
  appVersion: string
  platform: string
  /** Whether the user has used the feature. Undefined if that is unknown. */
  isUsed: (feature: string) => boolean | undefined
}

/** Returns the news for this client at this time, the most important first. */
export function selectFeedItems(feed: NewsFeed | undefined, context: FeedContext): NewsFeedItem[] {
  if (!feed || feed.paused) return []
  const { now, appVersion, platform, isUsed } = context
  const allAre = (features: readonly string[] | undefined, expected: boolean) =>
    features?.every((each) => isFeatureUsageKey(each) && isUsed(each) === expected) ?? true
  return feed.items
    .filter(
      ({ start, end, minAppVersion, maxAppVersion, platforms, unlessUsed, onlyIfUsed }) =>
        !(start && Date.parse(start) > now) &&
        !(end && Date.parse(end) <= now) &&
        !(minAppVersion && compareVersions(appVersion, minAppVersion) < 0) &&
        !(maxAppVersion && compareVersions(appVersion, maxAppVersion) > 0) &&
        !(platforms && !platforms.some((each) => each === platform)) &&
        allAre(unlessUsed, false) &&
        allAre(onlyIfUsed, true),
    )
    .toSorted((a, b) => (b.weight ?? 1) - (a.weight ?? 1))
}
