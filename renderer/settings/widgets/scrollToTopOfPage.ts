/**
 * Scrolls within the settings only. `scrollIntoView` would also scroll the containers around the page, which
 * the user can't scroll back.
 */
export function scrollToTopOfPage(element: Element): void {
  const area = element.closest('[data-settings-scroll-area]')
  const gap = Number.parseFloat(getComputedStyle(element).scrollMarginTop)
  area?.scrollBy({
    top: element.getBoundingClientRect().top - area.getBoundingClientRect().top - gap,
    behavior: matchMedia('(prefers-reduced-motion: reduce)').matches ? 'auto' : 'smooth',
  })
}
