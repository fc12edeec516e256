import { expect, it } from 'vitest'
import { writeOutSelectors } from './quickSelectors.ts'

it.each([
  ['a list', ':is(.a, .b > .c):hover', '.a.a:hover, .b > .c:hover'],
  ['a tag, which must come first', ':is(button, a)::before', 'button:before, a:before'],
  ['with the selectors around it', '.x > :is(.a, [b]):focus', '.x > .a:focus, .x > [b]:focus'],
  [
    'a :where() with a combinator',
    ':where(.a > :not(:last-child))',
    ':where(.a) > :where(:not(:last-child))',
  ],
  ['not if the elements could be in another order', '.x :is(.a .b, .c)', '.x :is(.a .b, .c)'],
  ['not if that would lower the specificity', ':is(a, .b):hover', ':is(a, .b):hover'],
  [
    'not if a browser may not support one of the selectors',
    ':is(.a, :popover-open)',
    ':is(.a, :popover-open)',
  ],
  [
    'not after a pseudo-element',
    '::-webkit-scrollbar-thumb:is(:hover, :active)',
    '::-webkit-scrollbar-thumb:is(:hover, :active)',
  ],
  ['not if a class already limits them', '.x:is(.a, .b)', '.x:is(.a, .b)'],
])('replaces slow :is() and :where() selectors: %s', (_what, selector, written) => {
  const rule = writeOutSelectors(`${selector} { color: red }`, 'a.css')
  expect(rule.slice(0, rule.indexOf(' {')).replace(/\s+/g, ' ')).toBe(written)
})
