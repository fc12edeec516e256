import {
  CircleMinus,
  Eye,
  type LucideIcon,
  MessageCircleWarning,
  MessageSquare,
  UserRoundCheck,
} from 'lucide-react'
import type { DiffSide } from '../../../contracts/records/git/pullRequest.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'

type Look = { label: Message; Icon: LucideIcon; tone: string }

const LOOKS: Readonly<Record<string, Look>> = {
  APPROVED: { label: msg('Approved'), Icon: UserRoundCheck, tone: 'text-success' },
  CHANGES_REQUESTED: { label: msg('Changes requested'), Icon: MessageCircleWarning, tone: 'text-warning' },
  COMMENTED: { label: msg('Commented', 'state of a review'), Icon: MessageSquare, tone: 'text-muted' },
  DISMISSED: { label: msg('Dismissed', 'state of a review'), Icon: CircleMinus, tone: 'text-muted' },
}
const OTHER: Look = { label: msg('Reviewed', 'state of a review'), Icon: Eye, tone: 'text-muted' }

/**
 * Returns how a review's state is displayed. Unknown states get a neutral look, because forges add new ones.
 */
export const reviewLook = (state: string): Look => LOOKS[state] ?? OTHER

export function PrReviewStateBadge({ state }: { state: string }) {
  const { label, Icon, tone } = reviewLook(state)
  return (
    <span className={`inline-flex items-center gap-1 text-xs font-medium ${tone}`}>
      <Icon aria-hidden className="size-3.5" />
      {t(label)}
    </span>
  )
}

/** Whether a comment is on the old or on the new text. */
export const DiffSideBadge = ({ side }: { side: DiffSide }) => (
  <span className="shrink-0 rounded-sm bg-default px-1 text-2xs text-muted">
    {side === 'LEFT' ? t('Before') : t('After')}
  </span>
)
