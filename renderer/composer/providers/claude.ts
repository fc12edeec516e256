import { registerProviderPrimaryModels } from '../../agents/menu/modelMenuRegistries.ts'
import { registerUtilityTaskDefaults } from '../../agents/utilityTaskDefaults.ts'
import { registerAdapterRuntime } from './shared/registerAdapterRuntime.ts'
import { registerGlyph } from './shared/registerGlyph.ts'
import { registerStandardComposer } from './shared/registerStandardComposer.ts'

registerGlyph(
  'claude',
  'M2 12a10 10 0 1 0 20 0 10 10 0 1 0-20 0zM4.5 12a7.5 7.5 0 1 0 15 0 7.5 7.5 0 1 0-15 0zM8 12a4 4 0 1 0 8 0 4 4 0 1 0-8 0z',
)
registerAdapterRuntime('claude')
registerUtilityTaskDefaults('claude', { label: 'Claude' })
registerStandardComposer('claude')

// Shows the newest model of each product line first, and older versions below a header.
registerProviderPrimaryModels('claude', ({ models }) => {
  const versions = models.map(({ id }) => ({
    id,
    line: /fable|opus|sonnet|haiku/i.exec(id)?.[0],
    ...parseClaudeModelVersion(id),
  }))
  const newest = versions.filter(({ line, major, minor }) => {
    const isNewer = (other: { major: number; minor: number }) =>
      (other.major - major || other.minor - minor) > 0
    return !line || major === 0 || !versions.some((other) => other.line === line && isNewer(other))
  })
  return newest.length < models.length ? newest.map(({ id }) => id) : []
})

/**
 * Parses the version in an id or a label, or returns 0.0. Uses two numbers, because 4.10 is newer than 4.9.
 */
function parseClaudeModelVersion(text: string): { major: number; minor: number } {
  // Eight digits after the version in a model's id are a date, not a minor version.
  const [, major = 0, minor = 0] =
    /\b(\d+)\.(\d+)\b/.exec(text) ??
    /(?:fable|opus|sonnet|haiku)(?:-|\s+)(\d{1,2})(?:-(\d{1,2}))?(?!\d)/i.exec(text) ??
    []
  return { major: Number(major), minor: Number(minor) }
}
