/*
 * Checks that the first printed line is dropped although it has a `fatal: ` prefix that the title
 * lacks, while the second line stays.
 */
import { expect, it } from 'vitest'
import { ERROR_DETAILS_SEPARATOR } from '../contracts/wire/names.ts'
import { failureDetails } from './gitErrors.ts'

it("doesn't repeat the title of a Git error in its description", () => {
  const printed = "fatal: 'shop.git' does not appear to be a git repository\nfatal: Could not read from it."
  const sentence = "'shop.git' does not appear to be a git repository"
  const { description } = failureDetails(new Error(`${sentence}${ERROR_DETAILS_SEPARATOR}${printed}`))
  expect(description).toBe('fatal: Could not read from it.')
})
