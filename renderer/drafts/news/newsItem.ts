import type { ReactNode } from 'react'
import type { ChangelogHighlight } from './changelog/highlights.ts'

export type NewsKind = 'insight' | 'changelog' | 'announcement' | 'discovery' | 'usage' | 'tip' | 'promotion'

export type NewsAction = {
  label: string
  onPress: () => void
  /**
   * Whether to outline the button. Used when the item asks the user for a favor, such as starring the
   * repository.
   */
  emphasis?: boolean
  /** Whether the link opens outside the app. */
  external?: boolean
  leadingIcon?: ReactNode
}

export type NewsItem = {
  /** Unique among all sources, because each uses its own prefix. */
  id: string
  kind: NewsKind
  /** What the item is about. Similar items aren't shown close together. */
  category?: string
  subject?: string
  /** How often to show the item compared to others, from 0.5 to 2. Defaults to 1. */
  weight?: number
  /** Whether the item is shown first. */
  urgent?: boolean
  longDwell?: boolean
  icon: ReactNode
  /** Must fit on one line. */
  content: ReactNode
  action?: NewsAction | undefined
  /** The change in a release that the item's button shows as a card. */
  highlight?: ChangelogHighlight
  /**
   * Called when the user first sees the item during a visit (`NewsLineVisit`). A visit continues when the
   * user returns to the same page.
   */
  onShown?: () => void
  onDismiss: () => void
}

export type NewsSources = {
  usage: readonly NewsItem[]
  insights: readonly NewsItem[]
  announcements: readonly NewsItem[]
  discovery: readonly NewsItem[]
  changelog: readonly NewsItem[]
  tips: readonly NewsItem[]
  /**
   * Requests to the user, such as starring the repository. They are planned separately from the other items.
   */
  promotions: readonly NewsItem[]
}
