/*
 * Searches the renderer's .tsx files for imports from the component library and fails with the
 * path and name of those whose stylesheet kitStyles.css doesn't mention.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { expect, it } from 'vitest'

const renderer = new URL('../', import.meta.url)
const read = (path: string) => readFileSync(new URL(path, renderer), 'utf8')

it('includes the styles of every control that is imported from the component library', () => {
  const styles = read('theme/kitStyles.css')
  const unstyled = readdirSync(renderer, { recursive: true, encoding: 'utf8' })
    .filter((path) => path.endsWith('.tsx'))
    .flatMap((path) =>
      [...read(path).matchAll(/from '@heroui\/react\/?([\w-]*)'/g)].map(([, name]) => ({ path, name })),
    )
    .filter(({ name }) => !styles.includes(`/components/${name}.css`))
  expect(unstyled).toEqual([])
})
