/*
 * Runs single CSS rules through `writeOutSelectors` and compares the selector that comes out with
 * the expected one. The cases cover both the rewrites and the situations in which a selector must
 * stay as it is.
 */
import { expect, it } from 'vitest'
import { writeOutSelectors } from './quickSelectors.ts'

it.each([
  [
    'replaces a list in :is() by one selector for each entry',
    ':is(.a, .b > .c):hover',
    '.a.a:hover, .b > .c:hover',
  ],
  ['puts a tag name first when it replaces :is()', ':is(button, a)::before', 'button:before, a:before'],
  ['keeps the selectors before and after :is()', '.x > :is(.a, [b]):focus', '.x > .a:focus, .x > [b]:focus'],
  [
    'splits a :where() that contains a combinator',
    ':where(.a > :not(:last-child))',
    ':where(.a) > :where(:not(:last-child))',
  ],
  ['keeps :is() if the elements could be nested in another order', '.x :is(.a .b, .c)', '.x :is(.a .b, .c)'],
  ['keeps :is() if replacing it would lower the specificity', ':is(a, .b):hover', ':is(a, .b):hover'],
  [
    'keeps :is() if a browser may not support one of its selectors',
    ':is(.a, :popover-open)',
    ':is(.a, :popover-open)',
  ],
  [
    'keeps :is() after a pseudo-element',
    '::-webkit-scrollbar-thumb:is(:hover, :active)',
    '::-webkit-scrollbar-thumb:is(:hover, :active)',
  ],
  ['keeps :is() if a class before it already limits the elements', '.x:is(.a, .b)', '.x:is(.a, .b)'],
])('the CSS optimisation %s', (_what, selector, written) => {
  // The declaration only completes the rule, since the parser needs a whole one.
  const rule = writeOutSelectors(`${selector} { color: red }`, 'a.css')
  // Cuts off the declarations and collapses line breaks, so that the comparison doesn't depend on
  // how the printer lays out a list.
  expect(rule.slice(0, rule.indexOf(' {')).replace(/\s+/g, ' ')).toBe(written)
})
