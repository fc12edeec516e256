import { expect, it } from 'vitest'
import { writeOutSelectors } from './quickSelectors.ts'

it.each([
  ['a list', ':is(.a, .b > .c):hover', '.a.a:hover, .b > .c:hover'],
  ['a tag, which comes first', ':is(button, a)::before', 'button:before, a:before'],
  ['what stands around it', '.x > :is(.a, [b]):focus', '.x > .a:focus, .x > [b]:focus'],
  ['what counts for nothing', ':where(.a > :not(:last-child))', ':where(.a) > :where(:not(:last-child))'],
  ['nothing where the order of elements is open', '.x :is(.a .b, .c)', '.x :is(.a .b, .c)'],
  ['nothing where a tag would count less than a class', ':is(a, .b):hover', ':is(a, .b):hover'],
  ['nothing that some browsers may not know', ':is(.a, :popover-open)', ':is(.a, :popover-open)'],
  [
    'nothing about a part of an element',
    '::-webkit-scrollbar-thumb:is(:hover, :active)',
    '::-webkit-scrollbar-thumb:is(:hover, :active)',
  ],
  ['nothing that is kept by its class', '.x:is(.a, .b)', '.x:is(.a, .b)'],
])('replaces slow :is() and :where() selectors: %s', (_what, selector, written) => {
  const rule = writeOutSelectors(`${selector} { color: red }`, 'a.css')
  expect(rule.slice(0, rule.indexOf(' {')).replace(/\s+/g, ' ')).toBe(written)
})
