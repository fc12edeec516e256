/*
 * Picks the icon for a goal's status. Only the active state is animated: a ring turns around a
 * small target, once every 2.4 seconds. The status is a plain string, so the compiler doesn't
 * check that the cases are complete.
 */
import { CircleCheck, CircleSlash, CircleX, Target } from 'lucide-react'

export function GoalStatusIcon({ status }: { status: string }) {
  switch (status) {
    case 'active':
      return (
        <span
          aria-hidden
          className="quorvane-goal-active-icon relative grid size-4 shrink-0 place-items-center"
        >
          <span className="quorvane-goal-active-icon__ring absolute inset-0 animate-spin rounded-full border border-border border-t-foreground [animation-duration:2.4s]" />
          <Target className="size-2.5!" />
        </span>
      )
    case 'complete':
      return <CircleCheck className="size-3.5 shrink-0 text-success" />
    case 'failed':
      return <CircleX className="size-3.5 shrink-0 text-danger" />
    case 'cancelled':
      return <CircleSlash className="size-3.5 shrink-0 text-muted" />
    default:
      // A status without a case of its own, including one added later, gets the still, muted
      // target.
      return <Target className="size-3.5 shrink-0 text-muted" />
  }
}
