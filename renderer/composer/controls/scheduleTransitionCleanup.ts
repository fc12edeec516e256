let isPending = false

/**
 * The UI library delays some work until running transitions have ended, but misses the end if the element is
 * removed. A synthetic transition makes it check again.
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
