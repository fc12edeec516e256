/*
 * Maps each kind of change to the label, icon and icon colour of its section.
 */
import { Sparkles, TrendingUp, Wrench } from 'lucide-react'
import { msg } from '../../frame/text/t.ts'

export const CHANGE_KIND_STYLES = {
  added: { label: msg('New'), Icon: Sparkles, tone: 'text-success' },
  improved: { label: msg('Improved'), Icon: TrendingUp, tone: 'text-accent' },
  fixed: { label: msg('Fixed'), Icon: Wrench, tone: 'text-muted' },
}
