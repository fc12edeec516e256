/*
 * Turns the remote news feed into items for the news line. `selectFeedItems` picks and orders the
 * entries by time, version, platform and feature use; those the user has hidden are then removed,
 * and the rest get an icon, a text and perhaps an action. Dismissing an item and following its
 * action both hide it under the same prefixed id.
 */
import { Megaphone, Star, Users } from 'lucide-react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { i18n } from '../../../frame/text/i18n.ts'
import { t } from '../../../frame/text/t.ts'
import { readBridge } from '../../../runtime/bridge.ts'
import { isBrowserHost } from '../../../runtime/clientRuntime.ts'
import { openSystemBrowserUrl } from '../../../runtime/values/links.ts'
import { useWhatsNewStore } from '../../../shell/news/useWhatsNewStore.ts'
import { findDiscoveryHint } from '../discovery/discoveryCatalog.tsx'
import type { DiscoveryContext } from '../discovery/useDiscoveryContext.ts'
import type { NewsAction, NewsItem } from '../newsItem.ts'
import { useNewsLineStore } from '../useNewsLineStore.ts'
import { type NewsFeed, type NewsFeedItem, pickLocalizedText, selectFeedItems } from './newsFeed.ts'

export function buildAnnouncementItems(options: {
  feed: NewsFeed | undefined
  context: DiscoveryContext
  hidden: ReadonlySet<string>
  appVersion: string
  now: number
}): NewsItem[] {
  const { feed, context, hidden, appVersion, now } = options
  // Gives undefined for a feature without a hint. The feed compares strictly with true or false,
  // so an item that depends on such a feature isn't shown either way.
  const isUsed = (feature: string) => findDiscoveryHint(feature)?.isUsed(context)
  return selectFeedItems(feed, { now, appVersion, platform: clientPlatform(), isUsed })
    .filter(({ id }) => !hidden.has(`remote:${id}`))
    .map((item): NewsItem => {
      // The prefix keeps ids chosen by the feed apart from those of tips and discovery hints in
      // the shared set of hidden items.
      const id = `remote:${item.id}`
      const hide = () => useNewsLineStore.getState().hideItem(id)
      return {
        id,
        kind: 'announcement',
        category: item.kind,
        subject: item.id,
        weight: 1.5,
        icon: iconOf(item),
        content: contentOf(item),
        action: actionOf(item, hide),
        onDismiss: hide,
      }
    })
}

/**
 * Returns the platform name that feed entries are matched against. A browser host, or a bridge
 * that names no platform, counts as `web`.
 */
function clientPlatform(): string {
  if (isBrowserHost()) return 'web'
  const platform = readBridge()?.platform
  if (!platform) return 'web'
  // Other systems are grouped under `linux`, so `freebsd` would see the news for Linux.
  return platform === 'darwin' || platform === 'win32' ? platform : 'linux'
}

function iconOf({ kind, template }: NewsFeedItem) {
  if (template?.name === 'github-stars-milestone') return <Star className="text-warning" />
  return kind === 'community' ? <Users className="text-success" /> : <Megaphone className="text-accent" />
}

function contentOf({ text, template }: NewsFeedItem): string {
  // The feed's schema demands either a text or a template, never both, so an item that gets past
  // this line has a template.
  if (text) return pickLocalizedText(text, i18n.locale)
  const count = template?.count ?? 0
  return template?.name === 'github-stars-milestone'
    ? t('{count} people have given Quorvane a star', { count: count.toLocaleString(i18n.locale) })
    : t(
        '{count, plural, one {# good first issue is waiting} other {# good first issues are waiting}} for you',
        { count },
      )
}

function actionOf({ action }: NewsFeedItem, hide: () => void): NewsAction | undefined {
  switch (action?.type) {
    case undefined:
      return undefined
    case 'url':
      return {
        label: action.label ? pickLocalizedText(action.label, i18n.locale) : t('Open'),
        external: true,
        // Hiding doesn't wait for the browser, so the item goes away even if opening the link
        // fails.
        onPress() {
          ignoreFailure(openSystemBrowserUrl(action.url))
          hide()
        },
      }
    case 'whats-new':
      return {
        label: t("What's new"),
        onPress() {
          useWhatsNewStore.getState().openWhatsNew()
          hide()
        },
      }
    case 'feature': {
      // Without a matching hint the result is undefined, and the announcement appears without an
      // action.
      const hint = findDiscoveryHint(action.feature)
      return (
        hint && {
          label: t(hint.action),
          onPress() {
            hide()
            hint.open()
          },
        }
      )
    }
  }
}
