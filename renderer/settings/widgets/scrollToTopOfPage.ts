/** Not `scrollIntoView`: that also moves the frames around the page, which nobody can scroll back. */
export function scrollToTopOfPage(element: Element): void {
  const area = element.closest('[data-settings-scroll-area]')
  const gap = Number.parseFloat(getComputedStyle(element).scrollMarginTop)
  area?.scrollBy({
    top: element.getBoundingClientRect().top - area.getBoundingClientRect().top - gap,
    behavior: matchMedia('(prefers-reduced-motion: reduce)').matches ? 'auto' : 'smooth',
  })
}
