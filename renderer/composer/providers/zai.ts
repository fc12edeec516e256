import { registerGlyph } from './shared/registerGlyph.ts'

// Not an agent, only a provider whose usage is shown.

registerGlyph('zai', 'M3 21v-6h6V9h6V3h6v18z')
