import type { ReactNode } from 'react'
import type { ChangelogHighlight } from './changelog/highlights.ts'

export type NewsKind = 'insight' | 'changelog' | 'announcement' | 'discovery' | 'usage' | 'tip' | 'promotion'

export type NewsAction = {
  label: string
  onPress: () => void
  /** An outlined button, for what we ask of the user. */
  emphasis?: boolean
  /** It leads out of the app. */
  external?: boolean
  leadingIcon?: ReactNode
}

export type NewsItem = {
  /** Unique among all sources, each of which has a prefix of its own. */
  id: string
  kind: NewsKind
  /** What it is about: such items are kept apart. */
  category?: string
  subject?: string
  /** 1 unless told; counts from 0.5 to 2. */
  weight?: number
  /** Comes first in a fresh line. */
  urgent?: boolean
  /** Stays longer. */
  longDwell?: boolean
  icon: ReactNode
  /** One line. */
  content: ReactNode
  action?: NewsAction | undefined
  /** The action then opens its card. */
  highlight?: ChangelogHighlight
  /** Called once a visit, when it first comes on screen. */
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
  /** Planned apart from the others. */
  promotions: readonly NewsItem[]
}
