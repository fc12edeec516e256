import type { Page } from 'playwright-core'

/**
 * Detects every effect of a press: a visible change, or something outside the
 * page, such as a request or a dialog.
 */
export function watchSigns(page: Page) {
  let outside = 0
  const hear = () => void (outside += 1)
  page.on('request', hear).on('popup', hear).on('filechooser', hear).on('download', hear).on('dialog', hear)
  /** Counts the changes in the page. Returns undefined while it navigates, which counts as an effect, too. */
  const inside = () => page.evaluate(countSigns).catch(() => undefined)
  const all = async () => `${outside} ${await inside()}`

  return {
    /** Calls `press`, and returns whether that changed anything. Waits up to `timeoutMs` for a change. */
    async hasEffect(press: () => Promise<void>, timeoutMs = 5000): Promise<boolean> {
      const before = await all()
      await press()
      for (const end = Date.now() + timeoutMs; Date.now() < end; await page.waitForTimeout(50))
        if ((await all()) !== before) return true
      return false
    },
  }
}

/** Runs in the page. Returns the number of changes in the page since the first call. */
function countSigns(): number {
  const counting = globalThis as unknown as { signs?: number }
  if (counting.signs) return counting.signs
  counting.signs = 1
  const add = () => void (counting.signs! += 1)

  const OF_POINTER = /^(data-(hovered|pressed|focused|focus-visible)|style|aria-describedby|tabindex)$/
  const isTooltip = (node: Node) =>
    (node instanceof Element ? node : node.parentElement)?.closest('[role=tooltip]') !== null ||
    (node instanceof Element && node.querySelector('[role=tooltip]') !== null)
  /** Whether the change is only a hover or focus style or a tooltip, which aren't effects of a press. */
  const isOfPointer = ({ type, attributeName, target, addedNodes, removedNodes }: MutationRecord) =>
    type === 'attributes'
      ? OF_POINTER.test(attributeName!) ||
        (attributeName === 'class' && (target as Element).matches('button, [role=button]'))
      : isTooltip(target) || [...addedNodes, ...removedNodes].every(isTooltip)
  new MutationObserver((changes) => {
    if (!changes.every(isOfPointer)) add()
  }).observe(document, { subtree: true, childList: true, characterData: true, attributes: true })

  for (const event of ['scroll', 'copy', 'input']) document.addEventListener(event, add, { capture: true })
  document.addEventListener('focusin', ({ target }) => {
    // Pressing a button always focuses it, so only a newly focused text field counts as an effect of the
    // press.
    if ((target as Element).matches('input, textarea, [contenteditable=true]')) add()
  })
  return counting.signs
}
