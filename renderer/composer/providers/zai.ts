import { registerGlyph } from './shared/registerGlyph.ts'

// Z.ai isn't an agent. Its icon is only shown next to the usage of a Z.ai account.

registerGlyph('zai', 'M3 21v-6h6V9h6V3h6v18z')
