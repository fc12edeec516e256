import { expect, it } from 'vitest'
import { VISUAL_FORMATS } from '../../../host/threads/visualFormats.ts'
import { parseNativeVisualSpec } from './native/nativeVisualSpec.ts'
import { splitAssistantText } from './splitAssistantText.ts'

it('recognises every visual that the instructions for agents give as an example', () => {
  const visuals = splitAssistantText(VISUAL_FORMATS).filter((segment) => 'version' in segment)
  expect(visuals.map(({ kind, title, complete }) => [kind, title, complete])).toEqual([
    ['native', 'Cost of seats', true],
    ['visual', 'Title', true],
  ])
  expect(parseNativeVisualSpec(visuals[0]!.source, 2)).toMatchObject({ ok: true })
})
