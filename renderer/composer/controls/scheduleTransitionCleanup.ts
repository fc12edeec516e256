let isPending = false

/**
 * The kit holds some work back until running transitions have ended, and never hears the end of one whose element is
 * gone. A made-up transition makes it look again.
 */
export function scheduleTransitionCleanup(): void {
  if (isPending) return
  isPending = true
  requestAnimationFrame(() => {
    for (const type of ['transitionrun', 'transitionend']) {
      document.body.dispatchEvent(
        new TransitionEvent(type, { bubbles: true, propertyName: '__quorvane_transition_cleanup__' }),
      )
    }
    isPending = false
  })
}
