/*
 * Renders the result of `rich` to static HTML, to check that tags and placeholders become elements
 * while a value that looks like markup comes out as escaped text.
 */
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, it } from 'vitest'
import { rich } from './rich.ts'

it('puts elements into a text, and never reads a value as markup', () => {
  const text = rich('<b>{count, plural, one {# file} other {# files}} in <code>{branch}</code></b> {icon}', {
    b: createElement('b'),
    code: createElement('code'),
    icon: createElement('i'),
    count: 2,
    branch: '</code><icon/>',
  })
  expect(renderToStaticMarkup(text)).toBe('<b>2 files in <code>&lt;/code&gt;&lt;icon/&gt;</code></b> <i></i>')
})
